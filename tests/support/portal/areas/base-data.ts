/*
 * Serves the basic data page and a project list that follows the account set now chosen in
 * `framework`, whose state it reads but does not change.
 */
import { DIGITS, defineArea, page } from '../area.ts'
import { framework } from './framework.ts'

const menuid = '457cadeb5cd643c0bb946dfb6d23f971'

/** The budget projects, by account set. */
export const baseData = defineArea<Record<string, { code: string; name: string }[]>>({
  invent: ({ unit }) => ({
    'S-1': [
      { code: `${unit.unitImportCode}210000000009`, name: '公用经费' },
      { code: unit.budgetActiveCode, name: '事业人员工资' },
      { code: unit.budgetRetiredCode, name: '退休提租补贴' },
    ],
  }),
  routes: [
    {
      path: '/gld-web/gl/html/common/BaseInfo.html',
      query: { menuid, _: DIGITS },
      answer: () => page('基础资料', '基础资料'),
    },
    {
      path: '/gld-account-server/baseInfo/getBaseInfoListInside',
      query: { menuid },
      body: { type: 'form', fields: { eleCode: 'DEP_PRO' } },
      // A set without an entry here gives an empty list, not an error; at the start only `S-1` has
      // one.
      answer: ({ of }, projects) => ({
        status_code: '0000',
        data: projects[of(framework).accountSetId] ?? [],
      }),
    },
  ],
})
