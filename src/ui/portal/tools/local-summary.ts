/*
 * Holds one input for two tools. Both must pass this same function to `read`, which is what lets
 * them share one request; a failure becomes a summary carrying the error's message.
 */
import { failedSalarySummary } from '../../../shared/portal/local-summary.ts'
import { messageOf } from '../../../shared/text.ts'
import { salaryApi } from '../../bridge.ts'
import { toolInput } from './tool.ts'

export const localSummaryInput = toolInput(
  () => salaryApi.getSalaryQuotaMatchLocalSummary(),
  '本地工资汇总读取失败，使用默认脚本配置',
  (error) => failedSalarySummary(messageOf(error)),
  'automation.execute',
)
