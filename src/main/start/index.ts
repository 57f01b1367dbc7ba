export { startProgram } from './start.ts'
