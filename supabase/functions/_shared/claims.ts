/** What an answer may claim: whoever writes it says whether it does, and whoever didn't say so is asked. What it consists of itself is no claim. */
export const CLAIMED =
  '助手这次已经、正在或将要替用户在应用里做什么（保存、收藏、设置、记住、提醒、打开、发送等；写在答复里的讲解、翻译、批改、改写和出题不算，提议、早先做成的和例句里说的也不算）'
