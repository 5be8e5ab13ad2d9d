import '../core/older-browsers.ts'
import '../styles/index.css'
import './features.ts'
import { start } from './start.ts'

start()
