/*
 * Mounts the chart museum on the body itself, with fonts and design styles loaded first.
 */
import '@fontsource-variable/ibm-plex-sans/wght.css'
import '@fontsource/ibm-plex-mono/400.css'
import '../../static/kelm-design/tokens.css'
import '../../static/kelm-design/controls.css'
import { createApp } from 'vue'
import ChartMuseum from './ChartMuseum.vue'

createApp(ChartMuseum).mount(document.body)
