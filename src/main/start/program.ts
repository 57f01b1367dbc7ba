/** The core process as `scripts/start.ts` starts it. */

import { createShell } from '../../shell/index.ts'
import { startProgram } from './start.ts'

await startProgram(createShell(process.argv.slice(2)))
