export { ensureSupervised } from './ensure-supervised.ts'
export { assessSupervisedRuntime, probeSupervisedRuntime, supervisedRuntime } from './supervised-runtime.ts'
export type { SupervisedAssessment, SupervisedRuntime } from './supervised-runtime.ts'
