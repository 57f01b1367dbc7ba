/*
 * Sends the unit's accounting subjects to the cloud as one list in a single request, after
 * trimming their texts and dropping those without a name.
 */
import { toTrimmedText } from '../../../shared/text.ts'
import { readCloudNumber } from '../../../shared/travel-mobile/capture-reading.ts'
import { getDatabase } from '../../app/database/index.ts'
import { repos } from '../../reimbursement/index.ts'
import { askCloud } from './cloud.ts'
import { captureCloudConfig } from './config.ts'

/** The phones offer the unit's subjects; the cloud always gets the whole list. */
export async function pushAccountSubjectsToCloud(): Promise<{ pushed: number }> {
  const config = await captureCloudConfig()
  // The filter runs after trimming, so a name of nothing but spaces is dropped as well and the
  // list sent can be shorter than the table.
  const subjects = repos.accountSubject
    .findAll(await getDatabase())
    .map((subject) => ({
      name: toTrimmedText(subject.name),
      dept_eco_class: toTrimmedText(subject.dept_eco_class),
      default_summary: toTrimmedText(subject.default_summary),
      sort_order: readCloudNumber(subject.sort_order),
      is_common: readCloudNumber(subject.is_common) ? 1 : 0,
    }))
    .filter(({ name }) => name)
  const { count } = await askCloud(config, {
    path: ['account-subjects'],
    json: { subjects },
    label: '同步记账科目失败',
  })
  // A count the cloud reports as 0 stays 0; only null or undefined falls back to the number of
  // subjects sent.
  return { pushed: readCloudNumber(count) ?? subjects.length }
}
