import type { Message } from './types.ts'

/** Mail is typed into the seat of its agent, once. From then on it carries the time. */
export const isMessageDelivered = ({ metadata }: Message): boolean =>
  Number.isFinite(metadata?.['deliveredAt'])

/** What an agent has said itself it need not be told. */
export const isPendingDelivery = (message: Message): boolean =>
  message.role !== 'agent' && !isMessageDelivered(message)
