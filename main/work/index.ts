export { workControlReadiness } from './control-readiness.ts'
export { noteDelivery } from './note-delivery.ts'
export { WorkService } from './work-service.ts'
