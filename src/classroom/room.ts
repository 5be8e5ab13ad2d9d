import '../styles/rooms.css'
import './classroom.css'

export const pages = {}
