import html2canvas from 'html2canvas-pro'

/** It has no page of its own: it is a room so that it is on the device, whole, before somebody needs it. */
export const pages = {}
export { html2canvas as drawElement }
