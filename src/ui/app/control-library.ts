export { default } from 'element-plus'
