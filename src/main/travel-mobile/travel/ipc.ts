/*
 * Connects the travel requests of the user interface to the functions that list, correct, void and
 * batch registrations. Each correction or void runs in a transaction of its own, while the two
 * batch functions open theirs themselves. Registering also hands the journey checks to the
 * reimbursement side.
 */
import { requests } from '../../../shared/requests/index.ts'
import { getDatabase, transact } from '../../app/database/index.ts'
import { handle, runWhenFree } from '../../app/requests/index.ts'
import { useJourneyChecks } from '../../reimbursement/index.ts'
import { confirmTravelReimbursementBatch, prepareTravelReimbursementBatch } from './batch.ts'
import { journeyChecks } from './batch-check.ts'
import {
  revertTravelRegistrationEdit,
  saveTravelApplicationEdit,
  voidTravelApplication,
} from './corrections.ts'
import { loadTravelApplicationsWithFallback, markReimbursedTravelApplications } from './list.ts'
import { fetchTravelApplications, testTravelApplicationsFetch } from './service.ts'
import { travelServiceBaseUrl } from './service-settings.ts'

export function registerTravelReimbursementIpc() {
  useJourneyChecks(journeyChecks)
  handle(requests.getTravelIntegrationStatus, () => ({ centerUrl: travelServiceBaseUrl() }))
  handle(requests.testTravelIntegration, testTravelApplicationsFetch)
  handle(requests.listTravelApplications, async (filter) => {
    const answer = fetchTravelApplications()
    // Waits for the service before asking for a free turn, so a slow network does not hold up
    // other work. allSettled does not throw on failure; the same promise is passed on below, where
    // its error becomes the reason for being offline.
    await Promise.allSettled([answer])
    return runWhenFree('接收差旅登记', async () => {
      const list = await loadTravelApplicationsWithFallback(filter ?? {}, () => answer)
      return markReimbursedTravelApplications(await getDatabase(), list)
    })
  })
  // The id is turned into a number because the lookup by server_id expects one.
  handle(requests.saveTravelEdit, (id, edit) =>
    transact((db) => saveTravelApplicationEdit(db, Number(id), edit)),
  )
  handle(requests.discardTravelEdit, (id) =>
    transact((db) => revertTravelRegistrationEdit(db, Number(id))),
  )
  handle(requests.deleteTravelApplication, (id) =>
    transact((db) => voidTravelApplication(db, Number(id))),
  )
  handle(requests.prepareTravelReimbursement, prepareTravelReimbursementBatch)
  handle(requests.confirmTravelReimbursement, confirmTravelReimbursementBatch)
}
