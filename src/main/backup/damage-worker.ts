/*
 * Checks the database file given as workerData and posts the verdict, a single boolean.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { isSoundDatabase } from './damage.ts'

parentPort?.postMessage(isSoundDatabase(workerData))
