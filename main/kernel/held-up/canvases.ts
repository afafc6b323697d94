import type { HeldUp } from '../../../shared/ipc/records/factory.ts'
import type { Known } from './known.ts'

/** Canvases that cannot be read: what is held up there is unknown. */
export const unreadCanvases = ({ unread }: Known): readonly HeldUp[] =>
  Array.from(unread, (canvasName) => ({
    id: `canvas:${canvasName}`,
    kind: 'stands',
    canvasName,
    nodeId: '',
    who: `“${canvasName}”`,
    what: 'cannot be read, and nobody works on it',
    todo: 'Settings → Advanced lists the backups.',
  }))
