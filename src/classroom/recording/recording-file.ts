import { AppError } from '../../cloud/errors.ts'
import { saveFile } from '../../core/files/save-file.ts'
import { android, isAndroidClient } from '../../core/host.ts'
import { two } from '../../core/page/display.ts'

/** Named for the moment at which the recording began. */
function recordingName(started: number, type: string): string {
  const at = new Date(started)
  const parts = [at.getMonth() + 1, at.getDate(), at.getHours(), at.getMinutes(), at.getSeconds()]
  const thousandths = String(at.getMilliseconds()).padStart(3, '0')
  return `词屿带背-${at.getFullYear()}${parts.map(two).join('')}-${thousandths}.${type.includes('mp4') ? 'mp4' : 'webm'}`
}

/** Saves a recording in the phone's downloads, in the folder that was chosen, or as a download. Says where it is if nobody could know. */
export async function saveRecording(file: Blob, started: number, folder?: FileSystemDirectoryHandle): Promise<string | undefined> {
  if (!file?.size) throw new Error('The recording is empty')
  const name = recordingName(started, file.type)
  if (isAndroidClient()) return saveOnPhone(file, name)
  if (folder) await writeInto(folder, file, name)
  else saveFile(name, file.type, file)
}

async function writeInto(folder: FileSystemDirectoryHandle, file: Blob, name: string) {
  try {
    const place = await folder.getFileHandle(name, { create: true })
    await file.stream().pipeTo(await place.createWritable())
  } catch {
    // The folder may be on a disk that is full or was taken out. A lesson can't be held again.
    await folder.removeEntry(name).catch(() => {})
    saveFile(name, file.type, file)
    throw new AppError('录屏保存失败，请检查所选文件夹是否可写。录屏已改为下载')
  }
}

/** What the phone's application takes at once. */
const SLICE = 256 * 1024

async function saveOnPhone(file: Blob, name: string) {
  const host = android()
  const id = host?.beginClassroomRecording?.(name, file.size)
  if (!id) throw new Error('The phone has refused the recording')
  try {
    for (let offset = 0; offset < file.size; offset += SLICE) {
      const slice = await base64(file.slice(offset, offset + SLICE))
      if (!host?.appendClassroomRecording?.(id, offset, slice)) throw new Error('The phone has refused a part of the recording')
    }
    if (!host?.finishClassroomRecording?.(id)) throw new Error('The phone has not kept the recording')
  } catch (error) {
    host?.abortClassroomRecording?.(id)
    throw error
  }
  return '下载/Quillora/课堂录屏'
}

const base64 = (slice: Blob) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result).split(',')[1])
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(slice)
  })
