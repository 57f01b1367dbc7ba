/** How the reimbursement side answers: its failures are values, only the frame's refusals reject. */
export type Envelope<Fields = unknown> =
  ({ success: true } & Fields) | { success: false; error: string }

export type DataEnvelope<Data> = Envelope<{ data: Data }>

/** The successful answer; a failed one is thrown, so that a caller has one way of failing. */
export function openEnvelope<Fields>(envelope: Envelope<Fields>): Fields {
  if (!envelope.success) throw new Error(envelope.error)
  return envelope
}
