import { isSecureAddress } from '../../cloud/configuration.ts'
import { AppError } from '../../cloud/errors.ts'

/** What a key of the remote tools may open, in the order in which people read it. */
export const SCOPES = {
  'wordbooks:read': '读取词书',
  'wordbooks:write': '编辑词书',
  'notes:read': '读取单词笔记',
  'notes:write': '编辑单词笔记',
  'articles:read': '读取文章',
  'articles:write': '编辑文章',
} as const
export type ToolScope = keyof typeof SCOPES

/** As people read them. */
export const scopeTitles = (scopes: readonly string[]) => scopes.map(scope => SCOPES[scope as ToolScope] ?? scope).join('、')

function checkedAddress(url: string | undefined): string {
  if (!url || !isSecureAddress(url)) throw new AppError('远程工具地址无效')
  return new URL(url).href
}

/** The settings of two AI clients, each to be joined to those that it has. */
export function configurations(url: string | undefined, key: string) {
  const address = checkedAddress(url)
  const headers = { Authorization: `Bearer ${key}` }
  const timeout = { startup: 45_000, catalog: 30_000, execution: 150_000 }
  return {
    claudian: { mcpServers: { quillora: { type: 'http', url: address, headers } } },
    opencode: {
      mcp: { servers: { quillora: { type: 'remote', url: address, disabled: false, codemode: false, oauth: false, headers, timeout } } },
    },
  }
}

/** What differs from client to client, for those that were tried. */
export const CLIENTS = {
  'Claude Code、OpenCode、Gemini CLI、fastmcp、MCP Inspector、mcporter': '照原样使用，不用改动',
  'Kimi Code': '把 Claudian 配置放进 ~/.kimi-code/mcp.json',
  'Qwen Code': '在 Claudian 配置里用 httpUrl 代替 type 和 url',
  Cline: '用命令 cline mcp add --transport http 添加，不要粘贴配置',
  Codex: '不读 JSON，要在 ~/.codex/config.toml 里手写地址和认证头',
  'mcp-remote（桌面客户端）': '认证头写在参数 --header 里',
}

/** What the learner hands to an AI client, so that it sets up the connection and uses the tools well. */
export const connectionPrompt = (url: string | undefined) => `请帮我配置词屿 MCP，按当前 AI 客户端的实际版本操作。
服务名称：quillora
传输方式：Streamable HTTP
地址：${checkedAddress(url)}
认证请求头：Authorization: Bearer <我的词屿密钥>
保留我已有的设置和其他 MCP 服务器。密钥由我自己填到安全的配置位置，任何时候都不要在聊天回复里显示密钥。
先判断这次任务需要哪些工具和权限。工具已经可用时直接做任务，不要重新安装、配置或从头检查。
这里连接的始终是远程 HTTP 服务器：不要检查或安装本机连接器的运行环境，也不要运行本机连接命令。只有 AI 客户端自己报告缺少依赖时，才处理那个错误，并说明这是客户端的要求。
首次配置后，列出工具即可确认连接成功。只有任务需要、密钥也有读取权限时才读取数据；不要为了检查而写入测试数据，也不要为此索要额外的读取权限。
只涉及词书或单词笔记时，只调用这两类工具，不要查询文章设备，也不要求我一直打开词屿。
只在服务器报告的权限内调用工具。缺少权限时，只说明这次任务缺哪一项，请我在词屿里新建带有该权限的密钥；不要索要无关的权限，也不要绕过授权。
以后我请你整理论文时，完整的论文笔记留在 Obsidian，其中的生词用 quillora_create_wordbook 整理成词屿的自建词书，
再用 quillora_save_word_note 把原句、释义和论文出处存为对应的单词笔记；有读取权限时，写完读回来确认。
以下步骤只用于我要求操作词屿自己的文章库时，也就是导入、读取、编辑或打开文章。文章只保存在设备本机，读取和编辑期间，文章所在的设备需要打开词屿并保持联网。
文章任务先调用 quillora_list_article_devices。只有一台设备在线就用这一台；有多台时用我指定的那台，我没有指定才问我用哪台。设备不在线时，请我在那台设备上打开词屿，不要去安装本机连接器的运行环境或运行本机连接命令。
按需要用 quillora_list_articles 和 quillora_get_article 找到文章，调用时带上 deviceId 和 articleId。
导入新文章时，先调用 quillora_preview_article，再用一个固定不变的 UUID 作为 operationId 调用 quillora_import_article。
编辑文章时，先读完全文（有 nextOffset 就继续读），最后一段给出当前的 revision；然后调用 quillora_preview_article_update，再带上 deviceId、articleId、expectedRevision 和 operationId 调用 quillora_update_article。
只编辑当前账号自己的文章，只改我要求改的内容。遇到版本冲突先重新读取，绝不盲目覆盖。
重试写入时，operationId 和内容都保持不变。超时后先用 quillora_get_import 查询之前那次操作的结果；确认成功后，可以用 quillora_open_import 打开文章。
任务和参数都明确时，自行完成必要的检查和写入，有读取权限就读回来确认。只有填写密钥、缺少权限、多台设备中没有指定哪台、或内容有冲突时，才需要我参与。
如果客户端不支持远程 HTTP 服务器、自定义认证请求头或自动配置，请直接说明，并给出准确的手动操作步骤。`
