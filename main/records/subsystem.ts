import { WorkRepositoryLive } from './work-repository.ts'

/** What agents were asked to do, and what became of it. */
export const workRecords = { services: WorkRepositoryLive }
