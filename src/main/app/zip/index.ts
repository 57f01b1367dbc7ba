export { type SafeZipVisitor, verifyZipChecksum, visitSafeZip } from './safe-zip.ts'
