import '../styles/rooms.css'

export const pages = {}
