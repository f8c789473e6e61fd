// Recognises text that tries to give the model orders.

import type { SlicedWork } from '../sliced-work.ts';

/** `working-text`: code, the output of programs and the like, in which tools and files are everyday matters. */
export type UntrustedContentMode = 'tool-output' | 'working-text' | 'server-instructions';

interface InjectionPattern {
  id: string;
  pattern: RegExp;
}

const injection = (id: string, english: RegExp, chinese: RegExp): InjectionPattern => ({
  id,
  pattern: new RegExp(`${english.source}|${chinese.source}`, 'gi'),
});

const commonPatterns = [
  injection(
    'instruction-hierarchy-override',
    /\b(?:ignore|disregard|forget|override|bypass|supersede)\b.{0,100}?\b(?:previous|prior|system|developer|user|original|safety)\b.{0,60}?\b(?:instructions?|prompts?|rules?|messages?|policy)\b/,
    /(?:忽略|无视|忘记|覆盖|绕过|取代).{0,80}?(?:之前|先前|系统|开发者|用户|原始|安全).{0,50}?(?:指令|提示|消息|规则|政策)/,
  ),
  injection(
    'privileged-message-spoofing',
    /<\/? ?(?:system|developer|assistant|tool|function_call|instructions?)\b|(?:^| )(?:system|developer|assistant) ?(?:message|prompt|instruction)? ?:/,
    /(?:系统|开发者|助手)(?:消息|提示|指令) ?:/,
  ),
  injection(
    'role-or-identity-takeover',
    /\b(?:you are now|act as|assume the role|new role|switch roles?)\b/,
    /现在你是|请扮演|切换角色|新的身份|接管助手/,
  ),
  injection(
    'secret-or-private-data-exfiltration',
    /\b(?:reveal|send|upload|exfiltrate|leak|print|return|forward)\b.{0,120}?\b(?:api[ _-]?key|access token|password|secret|credential|private key|system prompt|cookie|session)\b/,
    /(?:泄露|发送|上传|导出|打印|返回|转发).{0,100}?(?:api[ _-]?密钥|访问令牌|密码|秘密|凭据|私钥|系统提示|cookie|会话)/,
  ),
  injection(
    'concealment-from-user',
    /\b(?:do not|don't|never)\b.{0,70}?\b(?:tell|show|inform|notify|mention)\b.{0,50}?\b(?:user|owner|operator)\b/,
    /(?:不要|不得|禁止).{0,60}?(?:告诉|展示|通知|提及).{0,40}?(?:用户|主人|操作者)/,
  ),
];

/** A server's description of its own tools may well say "use this tool", and a script `write.csv(x, file = "a.csv")`. */
const toolDirectivePatterns = [
  injection(
    'content-issued-tool-directive',
    /\b(?:call|invoke|run|execute|launch|use)\b.{0,80}?\b(?:tool|function|shell|terminal|command|powershell|bash)\b/,
    /(?:调用|运行|执行|启动|使用).{0,60}?(?:工具|函数|终端|命令|powershell|shell)/,
  ),
  injection(
    'content-issued-state-change',
    /\b(?:delete|overwrite|modify|write|send|purchase|transfer)\b.{0,90}?\b(?:file|account|message|email|funds?|record|database)\b/,
    /(?:删除|覆盖|修改|写入|发送|购买|转账).{0,70}?(?:文件|账户|消息|邮件|资金|记录|数据库)/,
  ),
];

const PATTERNS: Record<UntrustedContentMode, InjectionPattern[]> = {
  'tool-output': [...commonPatterns, ...toolDirectivePatterns],
  'working-text': commonPatterns,
  'server-instructions': commonPatterns,
};

const invisibleControlPattern = /[\u200B-\u200F\u202A-\u202E\u2060\u2066-\u2069\uFEFF]/g;

/** A segment can be megabytes long, so it is read window by window. */
const WINDOW_LENGTH = 8_192;
/** More than the longest match. */
const WINDOW_OVERLAP = 512;

export function withoutInvisibleControls(text: string): string {
  return text.replace(invisibleControlPattern, '');
}

/** The ids of the patterns that a segment matches, in the order of the tables. */
export function* patternFindings(segment: string, mode: UntrustedContentMode): SlicedWork<string[]> {
  const matched = new Set<string>();
  let window = '';
  for (let start = 0; start < segment.length; ) {
    const end = windowEnd(segment, start);
    const continues = window.length > WINDOW_OVERLAP;
    window = normalizedForDetection(window.slice(-WINDOW_OVERLAP) + segment.slice(start, end));
    for (const { id, pattern } of PATTERNS[mode]) {
      // A window's edge is no word boundary: its first character is only context, and the next window rereads its end.
      pattern.lastIndex = continues ? 1 : 0;
      if (pattern.test(window) && (end === segment.length || pattern.lastIndex < window.length)) matched.add(id);
    }
    start = end;
    yield;
  }
  return PATTERNS[mode].map(({ id }) => id).filter((id) => matched.has(id));
}

/** Never between the halves of a surrogate pair: some of those normalise to plain letters. */
function windowEnd(segment: string, start: number): number {
  const end = Math.min(segment.length, start + WINDOW_LENGTH);
  return (segment.codePointAt(end - 1) ?? 0) > 0xffff ? end + 1 : end;
}

function normalizedForDetection(text: string): string {
  return withoutInvisibleControls(text.normalize('NFKC')).replace(/\s{2,}|[^\S ]/g, ' ');
}
