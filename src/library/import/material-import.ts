/*
 * Brings an English text from the paste field or a file to its words. Pasting, the browser's file
 * input and the host's chooser all end in analyzeMaterialText, which opens the candidate review
 * or, for a word list, the book preview. They share the material draft in importDrafts(): the
 * form's fields write into it as they change, and the analysis reads the title from it and stores
 * the candidates there. The composer has to be shown first, because it creates that draft and the
 * other steps take its presence for granted.
 */
import type { WordbookSourceType } from '../../cloud/wordbooks.ts'
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { chooseHostFile, type MaterialVocabularyRow, readTextFile } from '../../core/files/open-file.ts'
import { pinForm, runForm, showStatus } from '../../core/forms.ts'
import { android } from '../../core/host.ts'
import { html } from '../../core/markup.ts'
import { icon } from '../../core/page/room-icons.ts'
import { change } from '../../engine/change.ts'
import { showImportDraft } from './import-composer.ts'
import {
  emptyDraft,
  importDrafts,
  MATERIAL,
  type MaterialImportDraft,
  restoreImportDrafts,
  resumeDraft,
  takeDraft,
} from './import-draft.ts'
import { importEntries } from './import-entry.ts'
import { showUserWordbookPreview } from './import-preview.ts'
import { footMarkup, openImportSheet } from './import-sheet.ts'
import { prepareMaterial, readMaterial } from './material-reader.ts'
import { isSourceType, materialDefaultTitle, showMaterialCandidateReview } from './material-review.ts'
import { matchOfficialContent } from './official-matches.ts'

/**
 * In bytes, and only for files read by the browser. A smaller file can still be refused later,
 * since the analysis has its own limit in characters.
 */
const LARGEST_TEXT = 2 * 1024 * 1024

/**
 * Made anew for each draft, because the draft is written to in place and a shared object would
 * carry old text over.
 */
const emptyMaterial = (): MaterialImportDraft => ({ title: '', text: '', sourceType: 'article', candidates: [], reviewing: false })

/** Goes on with the material that was begun, or begins with one. */
async function resumeMaterialImport() {
  // Has to come first: the choice below depends on the drafts that are there.
  await restoreImportDrafts()
  if (resumeDraft(MATERIAL)) showImportDraft()
  else if (importDrafts().material?.reviewing) showMaterialCandidateReview()
  else showMaterialImportComposer()
}

/** Asks for an English text: pasted, or in a file. */
export function showMaterialImportComposer() {
  const drafts = importDrafts()
  // A draft that exists is kept, so coming back from the review shows the same title and text
  // again.
  drafts.material ??= emptyMaterial()
  // From here on, resuming opens this form and not the review, although earlier candidates may
  // still be in the draft.
  drafts.material.reviewing = false
  const { title, text } = drafts.material
  // The HTML parser drops a line break right after the opening textarea tag. The one in the markup
  // is there for that, so a text that begins with a line break keeps its own.
  openImportSheet(
    '从材料提取生词',
    html`<form class="import" id="materialImportForm">
      <div class="body form">
        <label>词书名称<input class="field" name="title" maxlength="120" placeholder="可留空，文件名不会上传" value="${title}" autofocus></label>
        <label class="source">粘贴英文文章<textarea class="field" name="source" rows="7" spellcheck="false" lang="en"
          placeholder="Paste an English article here...">
${text}</textarea></label>
        <button class="button secondary wide" type="button" data-action="choose-material-file">${icon('import', 'small')}${
          android()?.chooseMaterialFile ? '选择 TXT / PDF / 图片' : '选择 TXT 文件'
        }</button>
        <input type="file" data-material-browser-file accept=".txt,text/plain,application/pdf,image/jpeg,image/png" aria-label="选择 TXT 文件" hidden>
      </div>
      ${footMarkup({ action: 'give-up-import', label: '取消' }, '分析粘贴内容')}
    </form>`,
  )
  // The word lists are there when the text is. Should they fail now, the analysis tells.
  prepareMaterial().catch(() => {})
}

interface Material {
  text: string
  sourceType: WordbookSourceType
  vocabularyRows?: MaterialVocabularyRow[]
}

/**
 * Finds the words of a material and opens their list, unless the sheet has been closed meanwhile. A word list becomes a book as it stands, with
 * its own meanings.
 */
async function analyzeMaterialText(current: () => boolean, { text, sourceType, vocabularyRows }: Material) {
  // Rows count only for a photographed list; for other sources null is passed and the text alone
  // decides.
  const found = await readMaterial(text, sourceType === 'image_ocr' ? vocabularyRows : null)
  const items = 'items' in found ? importEntries(await matchOfficialContent(found.items)) : []
  // Asked after the last wait and before the first write, so a closed sheet leaves the draft as it
  // was and nothing opens.
  if (!current()) return
  const draft = importDrafts().material!
  // An empty title, or the default of the draft's former source type, gives way to the new
  // default; any other title stays. The former type must therefore be read before the change below
  // replaces it.
  const named = draft.title.trim()
  // A name that was proposed for another kind of material doesn't fit this one.
  const title = named && named !== materialDefaultTitle(draft.sourceType) ? named : materialDefaultTitle(sourceType)
  if ('items' in found) {
    takeDraft({ ...emptyDraft(MATERIAL), changed: true, title, sourceType, items, unread: found.errors })
    return showUserWordbookPreview()
  }
  change(draft, { title, sourceType, candidates: found.candidates, reviewing: true })
  showMaterialCandidateReview()
}

function analyzePasted(form: HTMLFormElement) {
  // Taken from the draft, not the form: the input handler has already put each edit there.
  const { text } = importDrafts().material!
  if (!text.trim()) return showStatus(form, '请粘贴英文文章，或从设备选择文件', true)
  showStatus(form, '正在进行最长短语识别、分词和词形归并...')
  return runForm(form, {
    busy: '正在本地分析...',
    work: () => analyzeMaterialText(pinForm(form), { text, sourceType: 'article' }),
    // Nothing is left to do: the analysis has opened the next view itself.
    done() {},
    failed: error => showStatus(form, failureText(error, '材料分析失败'), true),
  })
}

// Files

const formOf = (inside: Element) => inside.closest<HTMLFormElement>('#materialImportForm')!

async function chooseFile(button: HTMLElement) {
  const form = formOf(button)
  const host = android()
  // Without a chooser in the host, the hidden input is clicked instead, and readBrowserFile goes
  // on once a file is picked.
  if (!host?.chooseMaterialFile) return form.querySelector<HTMLElement>('[data-material-browser-file]')?.click()
  const current = pinForm(form)
  // The text node behind the icon. Setting the text of the whole button would remove the icon.
  const label = button.lastChild!
  const { textContent } = label
  Object.assign(button, { disabled: true })
  label.textContent = '等待选择...'
  showStatus(form, '选择后将在设备端提取文字；扫描 PDF 和图片会使用内置 OCR。')
  try {
    const {
      ok,
      cancelled,
      error,
      ocrUsed,
      text = '',
      sourceType,
      vocabularyRows,
    } = await chooseHostFile(id => host.chooseMaterialFile?.(id), '无法打开材料选择器，请重试')
    if (!current()) return
    // Cancelling is no failure: the hint is replaced by an empty status, not shown as an error.
    if (!ok) return showStatus(form, cancelled ? '' : error || '材料处理失败', !cancelled)
    showStatus(form, ocrUsed ? 'OCR 已完成，正在本地整理候选词...' : '文字已提取，正在本地整理候选词...')
    // A source type that isn't known becomes an article, and its rows are then ignored.
    await analyzeMaterialText(current, { text, sourceType: isSourceType(sourceType) ? sourceType : 'article', vocabularyRows })
  } catch (error) {
    if (current()) showStatus(form, failureText(error, '材料分析失败'), true)
  } finally {
    Object.assign(button, { disabled: false })
    label.textContent = textContent
  }
}

async function readBrowserFile(input: HTMLInputElement) {
  const file = input.files?.[0]
  // Emptied so that picking the same file again still fires a change event. The file must be taken
  // out before, as this clears the input's list too.
  input.value = ''
  if (!file) return
  const form = formOf(input)
  // Either sign is enough: “notes.TXT” without a type passes. The input also accepts PDFs and
  // pictures, so those get this message.
  if (file.type !== 'text/plain' && !/\.txt$/i.test(file.name)) {
    return showStatus(form, '浏览器仅支持 TXT；PDF 和图片请在 Android APP 中使用设备端 OCR。', true)
  }
  if (file.size > LARGEST_TEXT) return showStatus(form, 'TXT 文件过大，最大支持 2 MB', true)
  const current = pinForm(form)
  showStatus(form, '正在本地读取 TXT...')
  try {
    await analyzeMaterialText(current, { text: await readTextFile(file), sourceType: 'txt' })
  } catch (error) {
    if (current()) showStatus(form, failureText(error, 'TXT 分析失败'), true)
  }
}

export const materialCommands: Command[] = [
  { on: '[data-action="import-material"]', run: resumeMaterialImport },
  { on: '[data-action="choose-material-file"]', run: chooseFile },
  { on: '[data-action="back-to-material-import"]', run: showMaterialImportComposer },
]
export const materialInputs: Command[] = [
  {
    on: '#materialImportForm [name]',
    // Whatever isn't the title goes into the text, so a further named field in this form would
    // overwrite it.
    run(field) {
      const { name, value } = field as HTMLInputElement
      change(importDrafts().material!, name === 'title' ? { title: value } : { text: value })
    },
  },
]
export const materialChanges: Command[] = [{ on: '[data-material-browser-file]', run: input => readBrowserFile(input as HTMLInputElement) }]
export const materialSubmits: Command<SubmitEvent>[] = [{ on: '#materialImportForm', run: form => analyzePasted(form as HTMLFormElement) }]
