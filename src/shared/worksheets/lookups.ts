/** Standards and directories: no business data, so they neither lock the unit nor are wiped. */
export const LOOKUP_WORKSHEET_NAMES: readonly string[] = [
  '岗位工资对照',
  '薪级工资对照',
  '乡镇工作年限对照',
  '学校对照表',
]
