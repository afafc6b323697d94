import { Effect } from 'effect'
import { actorRefResolverFromProjection } from '../../shared/canvas/actor-refs.ts'
import { deriveRegionRollups } from '../../shared/canvas/region-rollups.ts'
import type { DoctorResult } from '../../shared/ipc/records/application.ts'
import type { RegionRollup } from '../../shared/ipc/records/factory.ts'
import type { Shell } from '../base/subsystem.ts'
import { CanvasesService } from './canvases-service.ts'

/** How the regions of a canvas stand, with what only this process knows of their members. */
export const readRegionRollups =
  ({ run, memberActivity }: Pick<Shell<CanvasesService>, 'run' | 'memberActivity'>) =>
  async (requested: string): Promise<readonly RegionRollup[]> => {
    const { name, doc, actorRefs } = await run(CanvasesService.use(({ read }) => read(requested)))
    const resolveActorRef = actorRefResolverFromProjection(actorRefs)
    return deriveRegionRollups({ doc, canvasName: name, resolveActorRef, ...(await memberActivity(doc)) })
  }

/** For the doctor report: fails when one canvas has none to give. */
export const checkRegionRollups = async (
  run: Shell<CanvasesService>['run'],
  regionRollups: ReturnType<typeof readRegionRollups>,
): Promise<DoctorResult> => {
  const canvases = await run(Effect.flatMap(CanvasesService, ({ list }) => list))
  await Promise.all(canvases.map(({ name }) => regionRollups(name)))
  return {
    id: 'region-rollup',
    label: 'Region Rollups',
    status: 'ok',
    detail: 'region severity rollups over canvas + snapshots + chat',
  }
}
