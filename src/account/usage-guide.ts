/*
 * Draws the usage guide page from texts held in plain objects. The shared groups come first; the
 * teachers' and administrators' groups follow for those whom the role checks let see them. The
 * render function merges them into one object and turns each group into a section that unfolds,
 * with its entries as a list of names and explanations. Nothing is stored or fetched: the role is
 * read anew on each drawing, and the page is replaced as a whole.
 */
import { drawPage, html } from '../core/markup.ts'
import { icon } from '../core/room-icons.ts'
import { canManageTeacherContent, normalizedProfileRole } from '../core/routes.ts'

/** How the application is used: a group, and what can be done. Each feature adds its own lines. */
const GUIDE: Record<string, Record<string, string>> = {
  开始学习: {
    选择词书: '在“词书”里点选一本，就从它开始学。换一本不会丢掉原来的进度，随时可以换回来。',
    完成今日任务: '首页把今天的新词和到期复习放在一起，点“新学”或“复习”就能接着做。',
    认识度与三轮学习: '一个新词要答对三轮。每次答完都能看到释义、音标、例句和搭配；早就认识的词，点“掌握”就不再问。',
    复习范围: '可以只复习最近 7 到 60 天学过的词，也可以不限。范围外的词都留在“历史积压”里。',
  },
  查词与内容工具: {
    全局查词: '在主页面顶部往下拉，或点“查词”，输入英文、词组或中文意思都能查。只看词条，不会改变学习进度。',
    我的单词本: '学习时点星标，收藏这个词；点旁边的“＋”，把它放进自己建的单词本。在词条的“笔记”里写下用法，以后在“我的笔记”里能搜到。',
    听力与默写: '“随身听”像放歌一样连着读单词，走在路上也能听；“随手拼”听发音或看释义，把单词写出来。',
    易错辨析: '把容易混淆的词放在一起练。平时出题也会避开意思太接近的选项。',
  },
  数据与测评: {
    学习数据: '在“数据”里看今天和本周学了多少、连续学习几天、每月的日历和长期趋势。“学习诊断”告诉你哪里薄弱，并按它安排针对训练。',
    词汇量测试: '在“我的”里打开“我的词汇量”。想快点知道结果就做快速测试，想估得更准就做标准测试。',
    学习报告: '学生在“任务”里打开日报和周报，看每天学得怎样，读老师的评语，也能导出成 PDF。',
    视频上课: '老师开课后，学生在“任务”里点“上课”进入课堂。摄像头和麦克风由自己打开，断线后会自动重连。',
    纠错反馈: '释义、发音、例句或选项有问题，点学习页右上角的“更多”告诉我们。处理结果在“我的反馈”里。',
  },
  账户与设备: {
    云端同步: '登录后，学习记录存在你的账号里，换一台设备也能接着学。没有网络时照常学习，联网后自动同步。换账号登录，各自的记录互不相通。',
    提醒与显示: '在“我的”里定好每天提醒背单词的时间，选默认发音、字号和皮肤。安卓客户端还能设置通知权限和后台运行。',
  },
}

const FOR_TEACHERS: typeof GUIDE = {
  教学功能: {
    教师词书: '自己创建或导入的词书可以布置给学生，约定每天学多少、什么时候学完。改动后存为新版本，已经布置的保持不变。',
    任务与报告: '在“我的”里点身份标签邀请学生。学生同意后，在“教学”里打开他的页面，布置学习任务，查看进度、薄弱词、日报和周报。',
    视频上课: '在“带背”里选好学生和单词，点“视频上课”。全班看得到你的单词卡和写在上面的批注，也能互相看见、听见；需要时可以录屏。',
    默写管理: '从教师词书生成默写卷，布置给学生或打印出来，决定答案什么时候开放，再看学生的自评结果。',
  },
}

const FOR_ADMINISTRATORS: typeof GUIDE = {
  管理员功能: {
    账号与角色: '在“管理”里打开一个账号，修改它的角色和负责的教师，或永久注销它。',
    词库纠错: '在“管理”里筛选用户反馈，对照提交时的内容，写下处理说明，也可以一次导出为文本。',
    'AI 接口': '在“我的”里打开“后台 AI 配置”，添加 AI 服务并排好先后，填写单价和每月预算，就能看到本月花了多少。',
  },
}

const STEPS = ['选词书', '定目标', '学习', '按时复习']

export function renderUsageGuide() {
  // Spreading `false` adds nothing, so a group is there only if its check holds. The two checks
  // stand apart, and the order here is the order on the page. Titles must differ between the
  // objects: an equal one would replace the whole earlier group, not join its entries.
  const guide = { ...GUIDE, ...(canManageTeacherContent() && FOR_TEACHERS), ...(normalizedProfileRole() === 'admin' && FOR_ADMINISTRATORS) }
  const groups = Object.entries(guide).map(([title, items], i) => {
    const texts = Object.entries(items)
    // Only the first group starts unfolded. The number is counted from the entries, so 开始学习 shows
    // “4 项” for its four.
    return html`<details ${i === 0 && html`open`}><summary><b>${title}</b><span>${texts.length} 项</span>${icon('down', 'small')}</summary>
      <dl>${texts.map(([name, text]) => html`<div><dt>${name}</dt><dd>${text}</dd></div>`)}</dl></details>`
  })
  drawPage(html`<div class="stack guide">
    <header class="page-head"><h1 class="page-title">使用说明</h1><p>从开始学习到数据与管理</p></header>
    <section class="card stack"><b>快速开始</b><ol class="start">${STEPS.map((step, i) => html`<li><i>${i + 1}</i>${step}</li>`)}</ol></section>
    ${groups}
  </div>`)
}
