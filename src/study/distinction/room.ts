import './distinction.css'
import { distinctionCommands } from './panel.ts'

/** It stands on the study page. */
export const pages = {}
export { panelMarkup, showPanel } from './panel.ts'
export const clicks = distinctionCommands
