/** The colours of a theme stand in `styles/tokens.css`, under the same key. `print` are those of printed sheets: the line under a table's head, and small texts. */
export const APP_THEMES = {
  'clear-blue': { name: '云蓝初晴', description: '清透天蓝与柔和云光', print: ['#3973a6', '#2e689d'] },
  'cherry-pink': { name: '桃雾如锦', description: '轻盈桃粉与暖白晨光', print: ['#b0506c', '#96435e'] },
  'mist-purple': { name: '雾紫流光', description: '柔和雾紫与清透流光', print: ['#6f55ad', '#60489b'] },
  'apricot-dawn': { name: '杏暖晨曦', description: '温柔杏橙与晨曦金光', print: ['#ae5d38', '#9d4d2d'] },
  'night-study': { name: '星海夜航', description: '深蓝星海与安静夜光', print: ['#80a9eb', '#315fba'] },
  'paper-green': { name: '薄荷听风', description: '清新薄荷与轻柔风色', print: ['#388060', '#2f7052'] },
} as const
export type ThemeKey = keyof typeof APP_THEMES
