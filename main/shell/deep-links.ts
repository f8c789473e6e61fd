import { isAbsolute, normalize } from 'node:path';
import { errorMessage } from '../../contracts/errors.ts';
import { oneOf, trimmedText } from '../../contracts/values.ts';
import { type DeepLinkAction, LINKED_SETTINGS_SECTIONS } from '../../contracts/window.ts';
import type { AppWindows } from './windows/app-windows.ts';

/**
 * Counts the raw link, where a percent-encoded Chinese character takes nine characters: about
 * 2,600 of them fill a link, long before the prompt limit matters.
 */
const MAX_LINK_LENGTH = 24_000;
const MAX_PROMPT_LENGTH = 20_000;
const MAX_PATH_LENGTH = 2_000;
const MAX_QUERY_LENGTH = 200;
const TASK_ID = /^[a-z\d-]{6,100}$/i;

interface LinkParts {
  segments: string[];
  parameter: (name: string, maxLength: number) => string | undefined;
}

function newTask({ parameter }: LinkParts): DeepLinkAction {
  const path = parameter('path', MAX_PATH_LENGTH);
  if (path && !isAbsolute(path)) throw new Error('深链接工作区必须是绝对路径。');
  // Without a path the field stays undefined, as normalize accepts only strings.
  return { type: 'new-task', prompt: parameter('prompt', MAX_PROMPT_LENGTH), workspacePath: path && normalize(path) };
}

function taskRoute(link: LinkParts): DeepLinkAction | undefined {
  const [first = '', ...rest] = link.segments;
  if (first === 'new') return newTask(link);
  return rest.length === 0 && TASK_ID.test(first) ? { type: 'task', taskId: first } : undefined;
}

/**
 * A Map finds only its own keys, so a host such as "constructor" has no route. An unknown settings
 * section still opens the settings, with no section.
 */
const ROUTES = new Map<string, (link: LinkParts) => DeepLinkAction | undefined>([
  ['new', newTask],
  ['tasks', taskRoute],
  [
    'settings',
    ({ segments }) => ({ type: 'settings', section: oneOf(LINKED_SETTINGS_SECTIONS, segments[0], undefined) }),
  ],
  ['skills', () => ({ type: 'skills' })],
  ['automations', () => ({ type: 'automations' })],
  ['search', ({ parameter }) => ({ type: 'search', query: parameter('q', MAX_QUERY_LENGTH) })],
  ['quick', ({ parameter }) => ({ type: 'quick-chat', prompt: parameter('prompt', MAX_PROMPT_LENGTH) })],
]);

function readLink(raw: string): { url: URL; segments: string[] } {
  try {
    const url = new URL(raw);
    // Splitting comes before decoding, so an encoded slash stays inside its segment. A broken
    // escape makes decodeURIComponent throw, and the link is refused like a malformed URL.
    return { url, segments: url.pathname.split('/').filter(Boolean).map(decodeURIComponent) };
  } catch {
    throw new Error('深链接格式无效。');
  }
}

export function parseDeepLink(raw: string): DeepLinkAction {
  if (raw.length > MAX_LINK_LENGTH) throw new Error('深链接过长。');
  const { url, segments } = readLink(raw);
  if (url.protocol !== 'quillfen:' || url.username || url.password || url.port || url.hash) {
    throw new Error('只接受安全的 quillfen:// 深链接。');
  }
  const parameter = (name: string, maxLength: number) =>
    trimmedText(url.searchParams.get(name), maxLength) || undefined;
  // URL lowers the scheme but leaves the host of a non-standard scheme as written, so NEW must be
  // lowered here to find its route.
  const action = ROUTES.get(url.hostname.toLowerCase())?.({ segments, parameter });
  if (!action) throw new Error('该 Quillfen 深链接目标不受支持。');
  return action;
}

export function deepLinkFromArgv(argv: string[]): string | undefined {
  return argv.find((argument) => argument.toLowerCase().startsWith('quillfen://'));
}

/** Keeps links until the main window's page has said that it takes them. */
export class DeepLinkInbox {
  private readonly pendingDeepLinks: DeepLinkAction[] = [];
  private readonly pendingRefusals: string[] = [];
  private isPageReady = false;

  constructor(private readonly windows: AppWindows) {
    // A page that loads anew must report again before it is sent anything; links that arrive
    // meanwhile stay queued.
    windows.onMainPageLoading = () => (this.isPageReady = false);
  }

  receive(link: string | undefined): void {
    if (link === undefined) return;
    try {
      this.pendingDeepLinks.push(parseDeepLink(link));
    } catch (error) {
      this.pendingRefusals.push(errorMessage(error));
    }
    this.flush();
  }

  markPageReady(): void {
    this.isPageReady = true;
    this.flush();
  }

  private flush(): void {
    if (!this.isPageReady || !this.windows.mainWindow) return;
    // splice(0) empties the queue as it is read, so a later flush does not send the same link
    // twice. Waiting actions go out before waiting refusals, whatever order they came in.
    for (const action of this.pendingDeepLinks.splice(0)) this.windows.sendToMainWindow('deepLink', action);
    for (const message of this.pendingRefusals.splice(0)) {
      this.windows.sendToMainWindow('errorBox', { title: '无法打开 Quillfen 链接', message });
    }
  }
}
