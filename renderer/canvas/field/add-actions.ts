import { resolveRegionCwd as _ } from '../../app/canvas/region-defaults.ts'
