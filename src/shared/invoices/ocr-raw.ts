/*
 * Brings stored recognition records into one form, a list of steps beside the merged fields. A
 * record keyed by source is converted through toRecognitionStep, and steps it lacks are filled in.
 */
import { isRecord, parseJsonRecord } from '../json.ts'
import type { InvoiceOcrRaw } from './intake.ts'
import { toRecognitionStep } from './merge.ts'
import type { InvoiceRecognitionStep, InvoiceSourceResult } from './parse.ts'

/** Reads the record of a recognition, also in the form by sources that the page writes. */
export function readInvoiceOcrRaw(stored: unknown): Partial<InvoiceOcrRaw> | undefined {
  const record = typeof stored === 'string' ? parseJsonRecord(stored) : stored
  if (!isRecord(record)) return undefined
  // A record that has steps, or has neither steps nor sources, passes through unchanged, which is
  // why the result is only partial.
  if (Array.isArray(record.steps) || !isRecord(record.sources)) return record
  return { steps: withOmittedSteps(stepsOfSources(record.sources)), merged: record.merged ?? {} }
}

export function uncalledPlatformStep(reason: string): InvoiceRecognitionStep {
  return { step: 'platform_verify', status: 'not_called', reason, fields: {} }
}

export function stepsOfSources(sources: Record<string, unknown>): InvoiceRecognitionStep[] {
  return Object.entries(sources)
    .filter(([source]) => source !== 'ocr')
    .map(([source, stored]) => {
      // Damaged entries become empty ones. The defaults matter, as toRecognitionStep reads the
      // keys of `fields` and the length of `errors`.
      const { fields, confidence, errors, ...meta } = isRecord(stored) ? stored : {}
      const result = { source, fields: fields ?? {}, confidence, errors: errors ?? [], meta }
      return toRecognitionStep(result as InvoiceSourceResult)
    })
}

function withOmittedSteps(steps: InvoiceRecognitionStep[]): InvoiceRecognitionStep[] {
  const lacks = (name: string) => !steps.some(({ step }) => step === name)
  // The QR step goes to the front and the platform step to the end.
  if (lacks('qr'))
    steps.unshift({ step: 'qr', status: 'fail', reason: '旧缓存未记录QR步骤', fields: {} })
  if (lacks('platform_verify')) steps.push(uncalledPlatformStep('旧缓存未触发平台验证'))
  return steps
}
