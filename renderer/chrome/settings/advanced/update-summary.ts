/*
 * Maps an update status to one short line, choosing by phase and falling back to general words
 * where a detail is missing.
 */
import type { UpdateStatus } from '../../../../shared/ipc/records/application.ts'

/** Where the search for a new version stands. */
export function updateSummary({ phase, available, progress, error, lastCheckedAt }: UpdateStatus): string {
  const version = available?.version
  switch (phase) {
    case 'checking':
      return 'checking for updates…'
    case 'available':
      return version ? `update ${version} available` : 'update available'
    case 'downloading':
      return progress ? `downloading ${Math.round(progress.percent)}%` : 'downloading update…'
    case 'ready':
      return version ? `ready to install ${version}` : 'ready to install'
    case 'installing':
      return 'installing…'
    case 'error':
      // With ?? an empty message would pass and leave the line blank.
      return error?.message || 'update check failed'
    case 'idle':
      // The first 19 characters of an ISO time reach to the seconds, so the fraction and the Z are
      // cut and UTC is written out instead.
      return lastCheckedAt
        ? `last checked ${lastCheckedAt.slice(0, 19).replace('T', ' ')} UTC`
        : 'packaged Ruvoded Center only'
  }
}
