/**
 * The schools of the county that the program serves. These are invented; an installation brings the
 * list and the payees of its own county.
 */
interface School {
  unitName: string
  budgetCode: string
  stage: '小学' | '中学'
  /** The school's withholding account with the payee bank. */
  agreementNumber: string
  functionCode: '2050202' | '2050203'
}

export const SCHOOL_DIRECTORY: readonly School[] = [
  primary('青禾县城关小学', '001101', '9500010000000001101'),
  primary('青禾县实验小学', '001102', '9500010000000001102'),
  primary('青禾县河湾镇中心小学', '001103', '9500010000000001103'),
  primary('青禾县云岭乡中心小学', '001104', '9500010000000001104'),
  primary('青禾县松坪乡中心小学', '001105', '9500010000000001105'),
  secondary('青禾县第一中学', '001201', '9500010000000001201'),
  secondary('青禾县第二中学', '001202', '9500010000000001202'),
  secondary('青禾县河湾镇初级中学', '001203', '9500010000000001203'),
]

export const DEFAULT_SCHOOL_PAYEES = {
  /** Receives social insurance and tax. */
  withholding: {
    name: '青禾县社会保险费和税费代扣专户',
    bank: '青禾县农村信用合作联社营业部',
  },
  housing: {
    name: '青禾县住房公积金管理部',
    bank: '青禾县农村信用合作联社营业部',
    account: '95000200000000000001',
  },
}

function primary(unitName: string, budgetCode: string, agreementNumber: string): School {
  return { unitName, budgetCode, stage: '小学', agreementNumber, functionCode: '2050202' }
}

function secondary(unitName: string, budgetCode: string, agreementNumber: string): School {
  return { unitName, budgetCode, stage: '中学', agreementNumber, functionCode: '2050203' }
}
