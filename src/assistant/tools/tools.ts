import { accountAction } from '../actions/account-actions.ts'
import { getAppFeatures } from '../actions/feature-map.ts'
import { manageMemory } from '../actions/memory.ts'
import { getContext, openPage } from '../actions/page-actions.ts'
import { batchMasterWords, listReviewWords } from '../actions/review-words.ts'
import { getSearchLibraryStats } from '../actions/search-statistics.ts'
import { updateSettings } from '../actions/settings-actions.ts'
import { inspectUi, interactUi } from '../actions/ui-actions.ts'
import { deleteArticle, extractMaterial, getArticle, importArticle, listArticles, updateArticle } from '../articles/article-actions.ts'
import { translateArticle } from '../articles/article-translation.ts'
import { generateMemoryStory } from '../articles/story-actions.ts'
import { exportDictation } from '../studying/dictation-export.ts'
import { exportLearningRecords } from '../studying/record-export.ts'
import { openWordbook, startPractice } from '../studying/study-actions.ts'
import { createWordbook } from '../wordbooks/create-wordbook.ts'
import { appendWordbookEntries, editWordbookDraft, getWordbookDraft, prepareWordbook } from '../wordbooks/drafts.ts'
import { generateWordbookTool } from '../wordbooks/generation.ts'
import { getGenerationPrompts } from '../wordbooks/prompts.ts'
import { saveWordbook } from '../wordbooks/save-wordbook.ts'
import { archiveWordbook, correctWordbookItem, deleteWordbook, getWordbook, listWordbooks, reviseWordbook } from '../wordbooks/wordbooks.ts'
import { findAccounts } from './accounts.ts'
import { adminAccounts, adminConfiguration } from './administration.ts'
import { assignWordbook, cancelWordbookAssignment, getTeacherDashboard } from './assignments.ts'
import { listBuiltinContent, readBuiltinContent, readDictionary, searchDictionary } from './builtin.ts'
import { changeFavorite, listFavorites, manageFavoriteWordbook } from './favourites.ts'
import { listFeedback, processFeedback, reportWord } from './feedback.ts'
import { getLearningData, getWeakWords, getWordErrorHistory } from './learning-data.ts'
import { getNote, listNotes, saveNote } from './notes.ts'
import { coachWords, manageLearningTask, manageTeachingRelationship, teacherNote } from './teaching.ts'
import type { Tool } from './tool.ts'
import { assignExistingWordbook, generateStudyStory, importArticleWorkflow } from './workflows.ts'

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
  generateWordbookTool,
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
