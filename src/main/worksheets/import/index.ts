export { enqueueSerialBusinessTask } from './queue.ts'
