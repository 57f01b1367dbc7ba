/*
 * Registers the handlers for three requests: listing a registry's workflows, running one by its
 * key, and reading the stored lookup failures.
 */
import { requests } from '../../../shared/requests/index.ts'
import { getDatabase } from '../../app/database/index.ts'
import { handle } from '../../app/requests/index.ts'
import { listLookupFailures } from './failures.ts'
import { listWorkflows, type WorkflowRegistryEntry } from './registry.ts'
import { runRegisteredWorkflow } from './runner.ts'

export function registerWorkflowIpc(registry: readonly WorkflowRegistryEntry[]) {
  handle(requests.listWorkflows, () => listWorkflows(registry))
  handle(requests.runWorkflow, (key, input) => runRegisteredWorkflow(registry, key, input))
  // A request without a query is read as `{}`, which sets no filter.
  handle(requests.listLookupFailures, async (query) =>
    listLookupFailures(await getDatabase(), query ?? {}),
  )
}
