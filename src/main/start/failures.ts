import { messageOf } from '../../shared/text.ts'
import { shell } from '../app/environment.ts'
import { writeLog } from '../app/log/index.ts'

/** Ends the start after the user has been told why. */
export class StartStopped extends Error {}

/** Shows paragraphs in a modal box. */
export function explain(title: string, ...paragraphs: string[]): Promise<void> {
  return shell().showErrorBox(title, paragraphs.join('\n\n'))
}

/** For steps without which the program must not go on: logs, lets `tell` inform the user, stops. */
export async function required<Result>(
  step: () => Result | Promise<Result>,
  category: string,
  logText: string,
  tell: (reason: string) => Promise<void>,
): Promise<Result> {
  try {
    return await step()
  } catch (cause) {
    writeLog('fatal', category, logText, cause)
    await tell(messageOf(cause))
    throw new StartStopped(logText, { cause })
  }
}

/** For steps that only serve convenience: a failure is noted, and the start goes on. */
export async function attempt(step: () => Promise<unknown>, failureText: string) {
  try {
    await step()
  } catch (error) {
    console.error(failureText, error)
  }
}
