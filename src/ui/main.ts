import 'element-plus/dist/index.css'
import './kit/theme.css'
import './kit/element.css'
import './kit/base.css'
import ElementPlus from 'element-plus'
import { createApp } from 'vue'
import App from './app/App.vue'

createApp(App).use(ElementPlus).mount('#app')
