/*
 * Lets the owner of a word book correct an entry while studying it. The command opens a sheet for
 * the current entry, the form is filled from that entry and then from the newest stored
 * correction, and a submit checks the text, sends it and hands the stored answer to
 * `takeOverCorrection`. That last step replaces the entry in the study session, in the opened word
 * book, in the item cache and in the revision's copy. The form and its entry are tied only by the
 * `corrected` map, so it has to be filled before a submit can arrive. What follows a wait is
 * checked first, since the sheet or the account may have changed.
 */
import {
  correctUserWordbookItem,
  getUserWordbookItemCorrections,
  type ItemCorrection,
  type ItemCorrections,
} from '../../cloud/wordbooks.ts'
import { learningCommitSettled } from '../../core/answer-lock.ts'
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { pinForm, refuseForm, runForm, typedIn } from '../../core/forms.ts'
import { html, type Markup, put } from '../../core/markup.ts'
import { closeDialog, openDialog } from '../../core/page/dialogs.ts'
import { formatTime, toast } from '../../core/page/display.ts'
import { render } from '../../core/page/render.ts'
import { pinAccount } from '../../core/pin.ts'
import { state } from '../../core/state.ts'
import { saveState } from '../../core/store/save.ts'
import { studyItemCacheKey } from '../../engine/items.ts'
import { normalizeVocabularyDisplay, normalizeVocabularyText } from '../../engine/spelling.ts'
import type { StudyItem } from '../../engine/types.ts'
import { cacheStudyItems, studyItemCache } from '../../learning/item-cache.ts'
import { CHINESE, HEADWORD, MAX_HEADWORD, MAX_MEANING } from '../../library/import/vocabulary-rows.ts'
import { hydrateActiveUserWordbook } from '../../library/own/active-wordbook.ts'
import { userWordbookById } from '../../library/own/user-wordbooks.ts'
import { correctRevisionCopy, openedWordbook, setOpenedWordbook } from '../../library/own/wordbook-items.ts'
import { stopItemStudyReadAloud } from '../card/read-aloud.ts'
import { studyContentForQueueItem } from '../content/content.ts'
import { correctStudyContent, currentStudyItem } from '../session.ts'

/** Whoever made a word book corrects its entries while studying them. The entry stays the same, with all that was learned of it. */

/** An entry in its revision. */
type WordbookEntry = StudyItem & { revisionId: string; revisionItemId: string }

/**
 * Narrows the item to an entry with its revision ids, so callers may use them without further
 * checks. A null item, or one without any of the three ids, belongs to no word book that can be
 * corrected.
 */
export function canCorrectUserWordbookItem(item: StudyItem | null): item is WordbookEntry {
  if (!item?.revisionItemId || !item.revisionId || !item.userWordbookId) return false
  // The item's own owner id comes first; when it is missing or empty, the word book list is asked.
  const owner = item.userWordbookOwnerId || userWordbookById(item.userWordbookId)?.owner_id
  // An unknown owner has to be refused by itself: with nobody signed in, both sides would be
  // undefined and count as equal.
  return Boolean(owner) && owner === state.cloudProfile?.id
}

/** The entry that each open form corrects. */
const corrected = new WeakMap<HTMLFormElement, WordbookEntry>()

/**
 * The form can be used at once, while the history is still being read. The permission check is
 * made here and not in the command, so every caller of this function gets it.
 */
export async function showUserWordbookCorrectionEditor(item: StudyItem | null) {
  if (!canCorrectUserWordbookItem(item)) return toast('只有自建词书的创建者可以编辑')
  const sheet = openDialog(
    '编辑词条',
    html`<p class="note">${item.userWordbookTitle || '个人自建词书'}</p>
      <form class="form" id="userWordbookCorrectionForm">
        <label>单词或词组<input class="field" name="displayText" lang="en" required maxlength="${MAX_HEADWORD}" autocomplete="off" autocapitalize="off" autocorrect="off" spellcheck="false" value="${item.word}"></label>
        <label>中文释义<textarea class="field" name="meaningZh" required maxlength="${MAX_MEANING}" rows="4">
${item.userMeaningZh || item.meaning}</textarea></label>
        <p class="note">保存后仍是同一个词条，现有学习记录不会改变。</p>
        <button class="button primary wide" type="submit">保存纠错</button>
      </form>
      <section class="corrections"><p class="note" role="status">正在读取纠错历史...</p></section>`,
  )
  const form = sheet.querySelector('form')!
  // Set before the first await: `save` reads the entry back without a check for undefined.
  corrected.set(form, item)
  // Asked after the request below, so that a late answer isn't written into a form that has been
  // given up.
  const current = pinForm(form)
  let history: Markup
  try {
    const found = await getUserWordbookItemCorrections(item.revisionItemId)
    history = historyMarkup(found)
    // The last in the list counts as the newest. An entry that was never corrected has none, and
    // the fields keep what the item gave them.
    const newest = found.corrections.at(-1)
    if (newest && current()) takeNewest(form, newest)
  } catch (error) {
    // A failed read takes only the history's place. The form stays usable, and correcting doesn't
    // depend on it.
    history = html`<p class="note failed" role="alert">历史记录读取失败：${failureText(error, '请稍后重试')}</p>`
  }
  if (current()) put(sheet.querySelector('.corrections')!, history)
}

/** Another device may have corrected the entry since this one read it: what its reader hasn't touched yet isn't taken back. */
function takeNewest(form: HTMLFormElement, { display_text, meaning_zh }: ItemCorrection) {
  // `save` compares the typed word with this one. If it stayed the older word, an untouched field
  // would look like a change and could be refused by the headword pattern.
  corrected.set(form, { ...corrected.get(form)!, word: display_text })
  for (const [name, text] of Object.entries({ displayText: display_text, meaningZh: meaning_zh })) {
    const field = form.elements.namedItem(name) as HTMLInputElement | HTMLTextAreaElement
    // `defaultValue` is what the markup put there, so a difference means somebody typed. With
    // "colour" from the markup and "color" typed, the typed word stays; if both are "colour", the
    // newest text takes its place.
    if (field.value === field.defaultValue) field.value = text
  }
}

/**
 * The first import is no correction: it gets its own row at the end and isn't counted. An entry
 * corrected twice shows "2 次" above three rows.
 */
function historyMarkup({ original, corrections }: ItemCorrections): Markup {
  const row = (text: string, meaning: string, when: string) =>
    html`<li><b lang="en">${text}</b><small>${when}</small><span>${meaning}</span></li>`
  return html`<div class="section-head"><h2>纠错历史</h2><span>${corrections.length} 次</span></div>
    ${corrections.length === 0 && html`<p class="note">还没有纠错记录</p>`}
    <ol class="entries">
      ${corrections.map(({ display_text, meaning_zh, correction_no, corrected_at }) =>
        row(display_text, meaning_zh, `第 ${correction_no} 次 · ${formatTime(corrected_at)}`),
      )}
      ${row(original.display_text, original.meaning_zh, '最初导入')}
    </ol>`
}

/**
 * Checks what was typed and sends it. A refusal returns before any request is made and names the
 * field it is about.
 */
function save(form: HTMLFormElement) {
  const item = corrected.get(form)!
  const text = normalizeVocabularyDisplay(typedIn(form, 'displayText'))
  const meaning = typedIn(form, 'meaningZh').trim()
  // Books made of favourites or documents have more than can be typed here.
  const kept = text === normalizeVocabularyDisplay(item.word)
  // An unchanged headword skips the pattern, so the meaning of an entry with an unusual headword
  // can still be corrected. The meaning has no such exception and is checked each time.
  if (!kept && !HEADWORD.test(text)) return refuseForm(form, '请填写正确的英文单词或词组', { field: 'displayText' })
  if (!CHINESE.test(meaning)) return refuseForm(form, '请填写中文释义', { field: 'meaningZh' })
  return runForm(form, {
    busy: '保存中...',
    // Also when the sheet is closed by then: the entry is another one now.
    current: pinAccount(),
    // The entry is addressed by its id in the revision, not by its word, so a new spelling still
    // reaches the same entry.
    work: () => correctUserWordbookItem(item.revisionItemId, text, meaning),
    // The sheet closes first, because taking over the correction may have to wait for an answer
    // that is being stored.
    async done(correction) {
      closeDialog(form)
      toast('词条已纠正，学习记录保持不变')
      await takeOverCorrection(item, correction)
    },
    failed: error => refuseForm(form, failureText(error, '请稍后重试'), { what: '保存失败' }),
  })
}

/** Shows the entry as it is now wherever the page has it. */
export async function takeOverCorrection(item: WordbookEntry, correction: ItemCorrection) {
  // An open question is asked anew: never one that is just being answered.
  const account = pinAccount()
  // Comes before the cache is read and the session is changed, so both are seen as the finished
  // answer left them.
  await learningCommitSettled()
  // The wait may outlast the account. Then nothing of this entry may go into the state of the next
  // one.
  if (!account()) return
  const { revisionId, revisionItemId } = item
  const { display_text: word, meaning_zh: meaning, correction_id, correction_no, corrected_at } = correction
  // Another device may have corrected it since.
  const known = studyItemCache.get(studyItemCacheKey(item))
  // If this save was correction 2 and the cache already has 3 for the same revision item, the
  // cached entry stays. With equal numbers the answer just received wins, and a missing count is
  // 0.
  const isNewer = known?.revisionItemId === revisionItemId && (known.correctionCount ?? 0) > correction_no
  // The spread keeps the ids of the entry. Both meaning fields are set because the editor prefers
  // `userMeaningZh` and would otherwise show the old text when opened again.
  const now: StudyItem = isNewer
    ? known
    : {
        ...item,
        word,
        normalizedLemma: normalizeVocabularyText(word),
        meaning,
        userMeaningZh: meaning,
        correctionId: correction_id,
        correctionCount: correction_no,
        correctedAt: corrected_at,
      }
  correctStudyContent(now)
  // A word that is only looked at is read aloud as it is now.
  if (state.study.previewOnly) stopItemStudyReadAloud()
  // The opened list is replaced only if it shows this revision, and in it only the corrected
  // entry; the others stay the same objects.
  if (openedWordbook.revisionId === revisionId)
    setOpenedWordbook({ items: openedWordbook.items.map(shown => (shown.revisionItemId === revisionItemId ? now : shown)) })
  // State and screen are brought up to date before the slower writes below, so the learner doesn't
  // wait for them.
  saveState()
  render()
  await Promise.all([cacheStudyItems([now]), correctRevisionCopy(revisionId, revisionItemId, correction)])
  // Runs after both writes have finished, and only for the active revision. If one of them fails,
  // the error leaves the function and this is skipped.
  if (state.library.activeUserRevisionId === revisionId) await hydrateActiveUserWordbook()
}

export const entryCorrectionCommands: Command[] = [
  {
    on: '[data-action="edit-user-wordbook-item"]',
    // The entry is looked up at the click, not when the command is registered. Without one, the
    // editor answers with its toast.
    run: () => showUserWordbookCorrectionEditor(studyContentForQueueItem(currentStudyItem())),
  },
]
export const entryCorrectionSubmits: Command<SubmitEvent>[] = [
  { on: '#userWordbookCorrectionForm', run: form => save(form as HTMLFormElement) },
]
