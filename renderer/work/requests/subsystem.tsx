import { later } from '../../app/later.tsx'
import type { PageSubsystem } from '../../app/subsystem.ts'
import { RequestsCard } from './requests-card.tsx'

/** What agents ask the operator. */
export const requests: PageSubsystem = {
  name: 'requests',
  nodes: {
    requests: {
      Card: RequestsCard,
      Detail: later(async () => (await import('./request-inbox.tsx')).RequestInbox),
    },
  },
}
