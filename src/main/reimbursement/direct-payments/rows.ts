/** From the portal's records to table rows: export headers first, then the portal's field names. */

import type { Row } from '../../app/database/index.ts'
import { sha256Hex } from '../../app/digests.ts'
import type { PortalRecord } from './portal-record.ts'

const BUDGET_UNIT = {
  full: ['预算单位', 'agency_code_name', 'agencyCodeName', 'agency_name', 'budget_unit'],
  code: ['预算单位编码', 'agency_code', 'agencyCode', 'budget_unit_code'],
  name: ['预算单位名称', 'agency_name', 'agencyName', 'budget_unit_name'],
}
const FUND_NATURE = {
  full: ['资金性质', 'fund_type_code_name', 'fundTypeCodeName', 'fund_nature'],
  code: ['资金性质编码', 'fund_type_code', 'fundTypeCode', 'fund_nature_code'],
  name: ['资金性质名称', 'fund_type_name', 'fundTypeName', 'fund_nature_name'],
}
const FUNCTIONAL_SUBJECT = {
  full: ['支出功能分类科目', 'exp_func_code_name', 'expFuncCodeName', 'functional_subject'],
  code: ['支出功能分类科目编码', 'exp_func_code', 'expFuncCode', 'functional_subject_code'],
  name: ['支出功能分类科目名称', 'exp_func_name', 'expFuncName', 'functional_subject_name'],
}
const DEPT_ECONOMIC = {
  full: ['部门支出经济分类', 'dep_bgt_eco_code_name', 'depBgtEcoCodeName', 'dept_economic_subject'],
  code: ['部门支出经济分类编码', 'dep_bgt_eco_code', 'depBgtEcoCode', 'dept_economic_code'],
  name: ['部门支出经济分类名称', 'dep_bgt_eco_name', 'depBgtEcoName', 'dept_economic_name'],
}
const GOV_ECONOMIC = {
  full: ['政府支出经济分类', 'gov_bgt_eco_code_name', 'govBgtEcoCodeName', 'gov_economic_subject'],
  code: ['政府支出经济分类编码', 'gov_bgt_eco_code', 'govBgtEcoCode', 'gov_economic_code'],
  name: ['政府支出经济分类名称', 'gov_bgt_eco_name', 'govBgtEcoName', 'gov_economic_name'],
}

const ENTRY_IDS = [
  'pay_apply_id',
  'payApplyId',
  'pay_app_id',
  'payAppId',
  'pay_plan_id',
  'payPlanId',
  'balance_id',
  'balanceId',
  'bgt_id',
  'bgtId',
  'bgt_cor_bgt_doc_id',
  'bgtCorBgtDocId',
  'id',
]
const NOTICE_IDS = [
  'pay_note_id',
  'payNoteId',
  'pay_voucher_id',
  'payVoucherId',
  'voucher_id',
  'voucherId',
  'id',
]

export function mapDirectPaymentEntry(record: PortalRecord): Row {
  const row = entryColumnsOf(record)
  const id = record.text(...ENTRY_IDS)
  const key = id
    ? `id:${id}`
    : hashKey([
        row.indicator_doc_no,
        row.project_name,
        row.budget_unit_code || row.budget_unit_name,
        row.fund_nature_code || row.fund_nature_name,
        row.functional_subject_code || row.functional_subject_name,
        row.dept_economic_code || row.dept_economic_name,
        row.gov_economic_code || row.gov_economic_name,
        row.parent_indicator_doc_no,
      ])
  return { sync_key: `entry:${key}`, ...row }
}

export function mapDirectPaymentNotice(record: PortalRecord): Row {
  const row = noticeColumnsOf(record)
  const id = record.text(...NOTICE_IDS)
  const key =
    (id && `id:${id}`) ||
    (row.notice_no && `no:${row.notice_no}`) ||
    (row.payment_voucher_no && `voucher:${row.payment_voucher_no}`) ||
    hashKey([
      row.payment_voucher_no,
      row.voucher_date,
      row.pay_refund_amount,
      row.payee_account,
      row.payee_name,
      row.budget_project,
    ])
  return { sync_key: `notice:${key}`, ...row }
}

function entryColumnsOf(record: PortalRecord) {
  const { text, amount, coded } = record
  const [budget_unit, budget_unit_code, budget_unit_name] = coded(BUDGET_UNIT)
  return {
    indicator_doc_no: text(
      '指标文号',
      'bgt_doc_no',
      'bgtDocNo',
      'cor_bgt_doc_no',
      'indicator_doc_no',
    ),
    fund_source: text('经费来源', 'fund_source', 'fundSource', 'fund_source_name'),
    effective_time: text(
      '生效时间',
      'effective_time',
      'effectiveTime',
      'start_time',
      'create_time',
    ),
    project_name: text(
      '项目',
      '项目名称',
      'project_name',
      'pro_name',
      'dep_pro_name',
      'bgt_pro_name',
    ),
    indicator_amount: amount('指标下达数', 'indicator_amount', 'bgt_amt', 'bgt_amount'),
    indicator_frozen_amount: amount(
      '指标冻结数',
      'indicator_frozen_amount',
      'frozen_amt',
      'freeze_amt',
    ),
    special_fund_flag: text('专门资金标识', 'special_fund_flag', 'spe_type_code_name'),
    plan_approved_amount: amount('计划批复数', 'plan_approved_amount', 'plan_amt', 'pay_app_amt'),
    plan_pending_decrease_amount: amount(
      '计划在途调减数',
      'plan_pending_decrease_amount',
      'intrans_dec_amt',
    ),
    paid_amount: amount('已支付数', 'paid_amount', 'payed_amt', 'pay_amt'),
    payable_balance: amount(
      '可支付余额',
      'pay_available_amt',
      'payable_balance',
      'pay_rmn_amt',
      'available_amt',
    ),
    paid_ratio: text('已支付百分比', 'paid_ratio', 'pay_percent'),
    indicator_type: text('指标类型', 'indicator_type', 'bgt_type_name'),
    project_category: text('项目类别', 'project_category', 'pro_cat_name'),
    indicator_admin_dept: text('指标管理处室', 'indicator_admin_dept', 'bgt_mof_dep_name'),
    business_admin_dept: text('业务主管处室', 'business_admin_dept', 'manage_mof_dep_name'),
    direct_fund_flag: text('直达资金标识', 'direct_fund_flag', 'is_dir_name', 'is_dir'),
    is_procurement: text('是否采购', 'is_procurement', 'is_gov_pur_name', 'is_gov_pur'),
    is_salary: text('是否工资', 'is_salary', 'is_sal_name', 'is_sal'),
    parent_indicator_doc_no: text('上级指标文号', 'parent_indicator_doc_no', 'sup_bgt_doc_no'),
    three_guarantees_flag: text('三保标识', 'three_guarantees_flag', 'three_pro_name'),
    indicator_description: text('指标说明', 'indicator_description', 'bgt_rem', 'remark'),
    budget_unit,
    budget_unit_code,
    budget_unit_name,
    ...classificationOf(record),
  }
}

function noticeColumnsOf(record: PortalRecord) {
  const { text, amount, wholeNumber } = record
  return {
    summary: text('摘要', 'summary', 'use_des'),
    payment_voucher_no: text('支付凭证号', 'pay_cert_no', 'payCertNo', 'pay_voucher_no'),
    notice_no: text('入账通知书编号', 'pay_note_no', 'payNoteNo', 'notice_no'),
    voucher_date: text('凭证日期', 'pay_date', 'payDate', 'voucher_date'),
    pay_refund_amount: amount(
      '支付（退款）金额',
      '支付退款金额',
      'pay_amt',
      'payAmt',
      'pay_refund_amount',
    ),
    budget_unit_code: text('预算单位编码', 'agency_code', 'agencyCode', 'budget_unit_code'),
    budget_unit_name: text('预算单位名称', 'agency_name', 'agencyName', 'budget_unit_name'),
    budget_project: text('预算项目', 'pro_name', 'dep_pro_name', 'budget_project'),
    payee_account: text('收款人账号', 'payee_acct_no', 'payeeAcctNo', 'payee_account'),
    payee_bank: text('收款人开户行', 'payee_acct_bank_name', 'payeeAcctBankName', 'payee_bank'),
    payee_name: text('收款人名称', 'payee_acct_name', 'payeeAcctName', 'payee_name'),
    is_printed: text('是否打印', 'is_print_name', 'isPrintName', 'is_printed', 'is_print'),
    apply_date: text('申请日期', 'create_time', 'createTime', 'apply_date'),
    print_date: text('打印日期', 'print_time', 'printTime', 'print_date'),
    print_count: wholeNumber('打印次数', 'print_num', 'printNum', 'print_count'),
    purpose: text('用途', 'use_des', 'purpose'),
    ...classificationOf(record),
  }
}

function classificationOf({ coded }: PortalRecord) {
  const [fund_nature, fund_nature_code, fund_nature_name] = coded(FUND_NATURE)
  const [functional_subject, functional_subject_code, functional_subject_name] =
    coded(FUNCTIONAL_SUBJECT)
  const [dept_economic_subject, dept_economic_code, dept_economic_name] = coded(DEPT_ECONOMIC)
  const [gov_economic_subject, gov_economic_code, gov_economic_name] = coded(GOV_ECONOMIC)
  return {
    fund_nature,
    fund_nature_code,
    fund_nature_name,
    functional_subject,
    functional_subject_code,
    functional_subject_name,
    dept_economic_subject,
    dept_economic_code,
    dept_economic_name,
    gov_economic_subject,
    gov_economic_code,
    gov_economic_name,
  }
}

function hashKey(parts: (string | number | null)[]): string {
  return `hash:${sha256Hex(parts.join('|')).slice(0, 32)}`
}
