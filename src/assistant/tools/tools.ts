import { accountAction } from './application/account.ts'
import { getAppFeatures } from './application/features.ts'
import { manageMemory } from './application/memory.ts'
import { getContext, openPage } from './application/open-page.ts'
import { updateSettings } from './application/settings.ts'
import { inspectUi, interactUi } from './application/ui.ts'
import { deleteArticle, extractMaterial, getArticle, importArticle, listArticles, updateArticle } from './articles/articles.ts'
import { importArticleWorkflow } from './articles/import-article.ts'
import { generateMemoryStory } from './articles/stories.ts'
import { generateStudyStory } from './articles/study-story.ts'
import { translateArticle } from './articles/translation.ts'
import { listBuiltinContent, readBuiltinContent, readDictionary, searchDictionary } from './content/builtin.ts'
import { getSearchLibraryStats } from './content/search-statistics.ts'
import { exportDictation } from './studying/dictation-export.ts'
import { getLearningData, getWeakWords, getWordErrorHistory } from './studying/learning-data.ts'
import { getNote, listNotes, saveNote } from './studying/notes.ts'
import { openWordbook, startPractice } from './studying/practice.ts'
import { exportLearningRecords } from './studying/record-export.ts'
import { batchMasterWords, listReviewWords } from './studying/review-words.ts'
import { findAccounts } from './teaching/accounts.ts'
import { adminAccounts, adminConfiguration } from './teaching/administration.ts'
import { assignExistingWordbook } from './teaching/assign-existing.ts'
import { assignWordbook, cancelWordbookAssignment, getTeacherDashboard } from './teaching/assignments.ts'
import { listFeedback, processFeedback, reportWord } from './teaching/feedback.ts'
import { coachWords, manageLearningTask, manageTeachingRelationship, teacherNote } from './teaching/teaching.ts'
import type { Tool } from './tool.ts'
import { createWordbook } from './wordbooks/create-wordbook.ts'
import { appendWordbookEntries, editWordbookDraft, getWordbookDraft, prepareWordbook } from './wordbooks/drafts.ts'
import { changeFavorite, listFavorites, manageFavoriteWordbook } from './wordbooks/favourites.ts'
import { generateWordbook } from './wordbooks/generation.ts'
import { getGenerationPrompts } from './wordbooks/prompts.ts'
import { reviseWordbook } from './wordbooks/revise-wordbook.ts'
import { saveWordbook } from './wordbooks/save-wordbook.ts'
import { archiveWordbook, correctWordbookItem, deleteWordbook, getWordbook, listWordbooks } from './wordbooks/wordbooks.ts'

/** Everything that the assistant can do, in the order in which the model is told of it. */
export const tools: readonly Tool[] = [
  getContext,
  getAppFeatures,
  getSearchLibraryStats,
  listBuiltinContent,
  readBuiltinContent,
  getGenerationPrompts,
  searchDictionary,
  readDictionary,
  prepareWordbook,
  generateWordbook,
  getWordbookDraft,
  appendWordbookEntries,
  saveWordbook,
  editWordbookDraft,
  listWordbooks,
  getWordbook,
  reviseWordbook,
  correctWordbookItem,
  archiveWordbook,
  deleteWordbook,
  findAccounts,
  assignWordbook,
  cancelWordbookAssignment,
  getLearningData,
  getWeakWords,
  getWordErrorHistory,
  manageMemory,
  listReviewWords,
  batchMasterWords,
  listNotes,
  getNote,
  saveNote,
  listFavorites,
  manageFavoriteWordbook,
  changeFavorite,
  inspectUi,
  interactUi,
  listArticles,
  getArticle,
  importArticle,
  updateArticle,
  deleteArticle,
  translateArticle,
  generateMemoryStory,
  extractMaterial,
  startPractice,
  updateSettings,
  exportDictation,
  exportLearningRecords,
  openPage,
  openWordbook,
  manageTeachingRelationship,
  getTeacherDashboard,
  coachWords,
  manageLearningTask,
  teacherNote,
  reportWord,
  listFeedback,
  processFeedback,
  adminAccounts,
  adminConfiguration,
  accountAction,
  createWordbook,
  assignExistingWordbook,
  importArticleWorkflow,
  generateStudyStory,
]
