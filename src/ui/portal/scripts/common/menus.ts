/** The portal's modules. Each interface takes the id of its module as `menuid`. */
export const MENU_IDS = {
  salary: '1fb8071c09c44932a99439096316db28',
  salaryReview: '785009768fb34244b79199b732902f7c',
  baseData: '457cadeb5cd643c0bb946dfb6d23f971',
  directPayExternalData: '1a4a2a50831b467088f25dbbf13d5453',
  ledgerImport: '227b6262406c4afb836d98abe98d4f85',
  voucherGeneration: 'a5c71d37157b4b2e9d68a701caf0e6e9',
  balanceBook: 'eb140b8e27464d06872c8c504d9d57f0',
  paymentNotices: 'de9660ff1c014ce99acc783482a128e3',
}
