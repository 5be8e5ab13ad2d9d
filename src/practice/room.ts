import '../styles/rooms.css'
import '../styles/words.css'

export const pages = {}
export const guards = []
export const clicks = []
export const inputs = []
export const changes = []
export const submits = []
export const keys = []
