export { startProgram } from './app/start/index.ts'
