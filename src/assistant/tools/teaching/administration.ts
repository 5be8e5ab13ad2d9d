/*
 * Gives administrators two tools, one for accounts and their teachers, one for AI budgets. Each
 * takes an action name and branches on it: reads answer with lists, changes are put on the
 * confirmation sheet first, and deletion is handed over to a flow of its own. The sentence on the
 * sheet is worked out from freshly read data, and the work then reads again instead of relying on
 * it. Changes of role, teacher and budget count as done once the value that comes back is the one
 * asked for; otherwise they fail as not yet confirmed.
 */
import { type AiBudgetRow, getAiMoneyBudget, getAiProviderConfigs, saveAiMoneyBudget } from '../../../cloud/ai/relays.ts'
import { AppError } from '../../../cloud/errors.ts'
import {
  assignStudent,
  getAllProfiles,
  setUserLocalAiAccess,
  setUserRole,
  unassignStudent,
} from '../../../cloud/teaching/administration.ts'
import { getAllAssignments } from '../../../cloud/teaching/students.ts'
import { ROLE, type Role } from '../../../core/routes.ts'
import { state } from '../../../core/state.ts'
import { dropEveryView } from '../../../teaching/views.ts'
import { openAdminDeletion } from '../application/account.ts'
import { boolean, described, enumeration, freeObject, idOrName, object } from '../schema.ts'
import { DONE, given, nothingThere, pageOf, paging, run, type ToolResult, tool, unread } from '../tool.ts'
import { nameOf } from './accounts.ts'

/** What administrators do with the assistant's help. Roles, rights and budgets change only after a yes on the confirmation sheet. */

const RIGHTS = ['set_role', 'set_ai_access', 'assign_student', 'unassign_student']

export const adminAccounts = tool({
  name: 'admin_accounts',
  title: '管理账号',
  reads: ['list', 'relationships'],
  description:
    '管理员查询账号/负责人，修改角色或自定义AI权限，沿用原服务端授权。角色/师生关系写入后同范围回读，只有真实确认才完成。注销/密码等本人验证操作通过原界面继续。',
  inputSchema: object(
    {
      action: enumeration(['list', 'relationships', 'set_role', 'set_ai_access', 'assign_student', 'unassign_student', 'delete_account']),
      userId: idOrName('account'),
      teacherId: idOrName('account'),
      role: enumeration(Object.keys(ROLE) as Role[]),
      allowed: boolean,
      ...paging,
    },
    ['action'],
  ),
  roles: ['admin'],
  stages: ['检查管理员权限', '执行明确的账号操作', '核对实际账号状态'],
  accountData: true,
  confirmation: {
    // A missing account and a change of the own role get no sheet, since the work refuses both
    // anyway: nobody is asked to agree to what can't happen. Deletion isn't among the rights
    // either, as it goes on in its own flow.
    when: ({ action, userId }) => RIGHTS.includes(action) && Boolean(userId) && !ownRole(action, userId),
    async subject({ action, userId, teacherId, role, allowed }) {
      const profiles = await getAllProfiles()
      // An id that no profile has fails here, before there is a sentence to agree to.
      const found = profiles.find(({ id }) => id === userId)
      if (!found) throw nothingThere('这个账号')
      const who = nameOf(profiles, userId)
      // Teachers see students only.
      if (action === 'assign_student' && found.role !== 'student') {
        throw new AppError(`${who}的角色还不是学生，请先改为学生再分配`, { code: 'STUDENT_REQUIRED' })
      }
      if (action === 'set_role') return `${who}的角色改为${ROLE[given(role, 'role')]}`
      if (action === 'set_ai_access') return `${given(allowed, 'allowed') ? '允许' : '不再允许'}${who}使用自定义 AI 接口`
      // Unassigning is what remains here: `when` lets four actions in, and two of them have
      // returned above.
      return action === 'assign_student' ? `${who}的负责教师改为${nameOf(profiles, given(teacherId, '教师'))}` : `解除${who}的负责教师`
    },
    otherwise: '修改账号角色或权限',
  },
  // What is left in `wanted` is the paging, used by the two reads.
  async work({ action, userId, teacherId, role, allowed, ...wanted }, context): Promise<ToolResult> {
    if (action === 'list') {
      const profiles = await run(context, getAllProfiles)
      const page = pageOf(profiles, wanted)
      // The model gets one page with few fields, while the whole list goes beside it under
      // `accounts`.
      const shown = page.items.map(({ id, display_name, email, role, custom_ai_enabled }) => ({
        id,
        name: display_name,
        email,
        role,
        customAi: custom_ai_enabled,
      }))
      return { accounts: profiles, modelResult: { ...page, items: shown } }
    }
    if (action === 'relationships') {
      // Links hold ids alone, so the profiles are needed to name both sides. Where a profile is
      // missing, nameOf falls back to the bare id instead of failing.
      const [links, profiles] = await run(context, () => Promise.all([getAllAssignments(), getAllProfiles()]))
      const page = pageOf(links, wanted)
      const items = page.items.map(({ teacher_id, student_id }) => ({
        student: nameOf(profiles, student_id),
        teacher: nameOf(profiles, teacher_id),
      }))
      return { relationships: links, modelResult: { ...page, items } }
    }
    // Everything below acts on one account, so this has to stand after both reads, which need
    // none.
    if (!userId) throw new AppError('请选择账号', { code: 'INVALID_ARGUMENTS' })
    if (action === 'delete_account') return openAdminDeletion(userId, context)
    // Checked here as well as in `when`: there it merely keeps the sheet away, here it stops the
    // change.
    if (ownRole(action, userId)) throw new AppError('不能修改自己的管理员身份', { code: 'SELF_ROLE_CHANGE_DENIED' })
    if (action === 'set_role') {
      if (!role) throw new AppError('请选择角色', { code: 'INVALID_ARGUMENTS' })
      await run(context, () => setUserRole(userId, role))
      // The list is read again after the write. An account that is gone from it gives undefined,
      // which is no role either, so that fails too.
      const found = (await run(context, getAllProfiles)).find(({ id }) => id === userId)
      if (found?.role !== role) throw unread('账号角色尚未回读确认，请重试核对')
      dropEveryView()
      return { ...DONE, action, userId, role }
    }
    if (action === 'set_ai_access') {
      await run(context, () => setUserLocalAiAccess(userId, allowed as boolean))
      dropEveryView()
      return { ...DONE, action, userId, allowed }
    }
    if (action === 'assign_student') {
      if (!teacherId) throw new AppError('请选择教师', { code: 'INVALID_ARGUMENTS' })
      await run(context, () => assignStudent(teacherId, userId))
    } else await run(context, () => unassignStudent(userId))
    // Both link actions meet here again; no link becomes null, and that is also what the result
    // then reports.
    const link = (await run(context, getAllAssignments)).find(({ student_id }) => student_id === userId) ?? null
    // The two actions expect opposite things. After assigning, the link must name the teacher
    // asked for, so a missing link fails as well; after unassigning, any link that is still there
    // fails.
    if (action === 'assign_student' ? link?.teacher_id !== teacherId : link) throw unread('师生关系尚未回读确认，请重试核对')
    dropEveryView()
    return { ...DONE, action, userId, teacherId: link?.teacher_id ?? null, assignment: link }
  },
})

/** Nobody takes the own rights away. */
const ownRole = (action: string, userId?: string) => action === 'set_role' && userId === state.cloudProfile?.id

/** As the pages show it, and as a change is written. */
const inYuan = ({ scope, used, monthly_limit, input_price, cached_input_price, output_price }: AiBudgetRow) => ({
  scope,
  usedThisMonth: used / 1_000_000,
  monthlyLimit: monthly_limit / 1_000_000,
  inputPrice: input_price / 1_000_000,
  cachedInputPrice: (cached_input_price ?? input_price) / 1_000_000,
  outputPrice: output_price / 1_000_000,
})

/** All budgets, with what people call the relays, and what their prices are for. */
async function budgets() {
  const [{ configs }, relays] = await Promise.all([getAiMoneyBudget(), getAiProviderConfigs()])
  // A row whose scope is no relay's provider gets an undefined relay. Those who use these pairs
  // have to allow for that, as the draft and the budget list do.
  return configs.map(row => ({ row, relay: relays.find(({ provider }) => provider === row.scope) }))
}

/** The budget as it is to be: amounts that the model leaves out stay, and prices are for the relay as it is set up now. */
async function budgetDraft(config: Record<string, unknown>) {
  const found = (await budgets()).find(({ row }) => row.scope === config.scope)
  if (!found) throw nothingThere('这条 AI 线路')
  const { row, relay } = found
  const name = relay?.display_name ?? ''
  const before = inYuan(row)
  // Amounts are yuan, written as strings. A given 0 is kept, for `??` falls back on null and
  // undefined alone: with a stored limit of 20000000, leaving it out gives "20", and 0 gives "0".
  const amount = (field: 'monthlyLimit' | 'inputPrice' | 'outputPrice') => String(config[field] ?? before[field])
  // Stored prices may stand in for missing ones once they are confirmed. Until then both input and
  // output price must come with the request, and null counts as missing.
  if (!row.price_confirmed && [config.inputPrice, config.outputPrice].some(price => (price ?? null) === null)) {
    throw new AppError(`“${name}”的单价还没有为现在的模型填写，请一起给出输入和输出单价`, { code: 'INVALID_ARGUMENTS' })
  }
  // The raw row is asked, not `before`: inYuan shows the input price where no cached one is
  // stored, and taking that over would turn a missing price into a set one. A price given now
  // wins; an unconfirmed or missing one becomes null.
  const cached = config.cachedInputPrice ?? (row.price_confirmed && row.cached_input_price !== null ? before.cachedInputPrice : null)
  const draft = {
    scope: row.scope,
    monthlyLimit: amount('monthlyLimit'),
    inputPrice: amount('inputPrice'),
    outputPrice: amount('outputPrice'),
    cachedInputPrice: cached === null ? null : String(cached),
    ...(relay && { baseUrl: relay.base_url, model: relay.model, apiFormat: relay.api_format }),
  }
  return { name, draft }
}

export const adminConfiguration = tool({
  name: 'admin_configuration',
  title: '管理应用配置',
  reads: ['ai_routes', 'ai_budget'],
  description: '管理员读取AI线路配置摘要、本月花费和预算，或保存明确指定的预算，金额都是元。密钥验证仍由原配置界面完成。',
  inputSchema: object(
    {
      action: enumeration(['ai_routes', 'ai_budget', 'save_ai_budget']),
      config: described(
        freeObject,
        '{scope:"total"或线路的provider,monthlyLimit,inputPrice?,cachedInputPrice?,outputPrice?}，单价按每百万token',
      ),
    },
    ['action'],
  ),
  roles: ['admin'],
  stages: ['检查管理员权限', '沿原预算或导出策略接口读写'],
  accountData: true,
  confirmation: {
    when: ({ action }) => action === 'save_ai_budget',
    async subject({ config = {} }) {
      // The sheet and the work build the draft by the same function, so amounts left out are
      // filled in by the same rules in both.
      const { name, draft } = await budgetDraft(config)
      const { scope, monthlyLimit, inputPrice, outputPrice, cachedInputPrice } = draft
      // The total has a limit to speak of, but no relay and no prices, so its sentence ends here.
      if (scope === 'total') return `AI 月度总预算改为每月${monthlyLimit}元`
      const cached = cachedInputPrice === null ? '' : `、缓存输入${cachedInputPrice}元`
      return `AI 中转“${name}”的预算改为每月${monthlyLimit}元，单价：输入${inputPrice}元${cached}、输出${outputPrice}元`
    },
    otherwise: '修改 AI 预算',
  },
  async work({ action, config = {} }, context): Promise<ToolResult> {
    if (action === 'ai_routes') return { routes: await run(context, getAiProviderConfigs) }
    if (action === 'ai_budget') {
      const rows = await run(context, budgets)
      const configs = rows.map(({ row, relay }) => ({ ...inYuan(row), ...(relay && { name: relay.display_name }) }))
      return { modelResult: { configs } }
    }
    // Built anew from the rows as they are now, so an amount left out follows a change made since
    // the sheet was shown.
    const { draft } = await run(context, () => budgetDraft(config))
    const { configs } = await run(context, () => saveAiMoneyBudget(draft))
    const budget = configs.find(({ scope }) => scope === draft.scope)
    // Limits are stored in millionths of a yuan: "12.5" is compared as 12500000. Rounding takes
    // away the tiny fraction that floating point can leave, which would make a saved budget look
    // unsaved.
    if (!budget?.price_confirmed || budget.monthly_limit !== Math.round(Number(draft.monthlyLimit) * 1_000_000)) {
      throw unread('预算尚未确认保存，请重试核对')
    }
    return { ...DONE, action, budget: inYuan(budget) }
  },
})
