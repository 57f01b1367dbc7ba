import { openEnvelope } from '../../shared/reimbursement/envelope.ts'
import { api } from '../bridge.ts'
import { hasPermission } from '../state/index.ts'
import { succeeds } from './failures.ts'

export const mayOpenInvoiceFiles = () => hasPermission('reimbursement.edit')

/** With the system's own program; a failure is shown. */
export async function openInvoiceFile(filePath: string): Promise<void> {
  await succeeds('打开文件失败', async () => openEnvelope(await api.invoice.openFile(filePath)))
}
