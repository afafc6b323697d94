import type { Message, WorkMetadata } from './types.ts'

/** Mail is typed into the seat of its agent, once. From then on it carries the time. */
export const isMessageDelivered = ({ metadata }: Message): boolean =>
  Number.isFinite(metadata?.['deliveredAt'])

/** Canvases hold only the beginning of a long letter, which then says so. */
export const CUT_MAIL: WorkMetadata = { onlyBeginning: true }

export const isCutMail = ({ metadata }: Message): boolean => metadata?.['onlyBeginning'] === true
