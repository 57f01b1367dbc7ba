import { requests } from '../../../shared/requests/index.ts'
import { getDatabase } from '../../app/database/index.ts'
import { handle } from '../../app/requests/index.ts'
import { listLookupFailures } from './failures.ts'
import { listWorkflows } from './registry.ts'
import { runRegisteredWorkflow } from './runner.ts'

export function registerWorkflowIpc() {
  handle(requests.listWorkflows, listWorkflows)
  handle(requests.runWorkflow, runRegisteredWorkflow)
  handle(requests.listLookupFailures, async (query) =>
    listLookupFailures(await getDatabase(), query ?? {}),
  )
}
