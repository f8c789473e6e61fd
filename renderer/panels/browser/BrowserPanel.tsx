/*
 * Shows a web page in a tool panel, under a toolbar and a status row, or a start page while there
 * is no address. With the desktop bridge the page is a `BrowserViewPage`, drawn by `PageScreen`;
 * without it, a `PreviewPage` in an iframe. Both are used as a `PanelPage`, and one snapshot of
 * its state feeds the toolbar, the status row and the tab's title. Effects connect the page,
 * resume it when it comes into view, bind it to the task for the agent and copy its title and
 * address to the tab.
 */
import './browser.css';

import { CursorIcon, GlobeIcon } from '@phosphor-icons/react';
import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { EmptyState, Spinner, TextButton } from '../../kit/kit.ts';
import { useShell } from '../../shell/shell-context.ts';
import type { ToolPanelProps } from '../../shell/surfaces.ts';
import { pageName, START_SITES } from './addresses.ts';
import { BrowserToolbar } from './BrowserToolbar.tsx';
import { BrowserViewPage } from './browser-view.ts';
import { PageScreen } from './PageScreen.tsx';
import type { PanelPage, PanelPageState } from './panel-page.ts';
import { PreviewPage } from './preview-page.ts';
import { useAgentHandOver } from './use-agent-hand-over.ts';

function StartSites({ page }: { page: PanelPage }) {
  return (
    <div className="workspace-body browser-start">
      <EmptyState
        icon={GlobeIcon}
        title="浏览与检索"
        text="网页直接在 Quillfen 右侧工作区加载；智能体会在这里显示鼠标移动、滚动、点击和逐字输入，你可以随时接管同一页面。"
      >
        <div className="browser-sites">
          {Object.entries(START_SITES).map(([name, url]) => (
            <TextButton key={name} onClick={() => page.open(url)}>
              {name}
            </TextButton>
          ))}
        </div>
      </EmptyState>
    </div>
  );
}

function StatusRow({ state, isAgentAtWork }: { state: PanelPageState; isAgentAtWork: boolean }) {
  return (
    <div className="browser-status">
      {state.loading ? <Spinner /> : <GlobeIcon />}
      <span className="clip">{pageName(state)}</span>
      <span className="clip aside" title={state.url}>
        {state.url}
      </span>
      <span className={isAgentAtWork ? 'sign at-work' : 'sign'} role="status">
        {isAgentAtWork && <CursorIcon weight="fill" />}
        {isAgentAtWork ? '智能体操作中' : window.quillfen ? '原生' : '预览'}
      </span>
    </div>
  );
}

/**
 * The load count is the iframe's key. When it changes, React puts in a fresh frame, which loads
 * again even if the address is the same.
 */
function PreviewFrame({ page, url }: { page: PreviewPage; url: string }) {
  return (
    <>
      <iframe
        key={page.loadCount}
        className="browser-area"
        title="Quillfen 浏览器"
        src={url}
        sandbox="allow-forms allow-modals allow-popups allow-popups-to-escape-sandbox allow-same-origin allow-scripts"
        onLoad={() => page.noteLoaded()}
      />
      <p className="hint browser-note">本地网页预览使用安全内嵌模式；桌面版会切换到原生网页引擎。</p>
    </>
  );
}

/** While the panel is in view, the agent works on its page with real input. */
function useBinding(taskId: string, viewId: number | undefined): void {
  const shell = useShell();
  useEffect(() => {
    const bridge = window.quillfen;
    // Without a view there is nothing to bind. The cleanup closes over the same task and view that
    // were bound, so a change of either asks to unbind the old pair before the new one is bound.
    if (!bridge || !viewId) return undefined;
    void shell.attempt('内嵌浏览器接管失败', () => bridge.bindControlledBrowser({ taskId, viewId }));
    return () => void bridge.unbindControlledBrowser({ taskId, viewId });
  }, [shell, taskId, viewId]);
}

/** The browser tool shows the page of the task's agent. In a new tab, with a `startPage`, it is the user's alone. */
export function BrowserPanel({ task: { id: taskId }, tab, visible, startPage }: ToolPanelProps) {
  const shell = useShell();
  const bridge = window.quillfen;
  // Only an undefined `startPage` leaves the page to the task's agent. Otherwise the page gets no
  // task id and the hand-over below is told that it is not in view.
  const isControlled = startPage === undefined;
  const addressField = useRef<HTMLInputElement>(null);
  // The initialiser makes the page once for the life of the component. A later task, tab or
  // address in the props does not replace it, so the panel must be mounted anew for another page.
  const [page] = useState<PanelPage>(() => {
    const initialUrl = tab?.browserUrl ?? '';
    if (!bridge) return new PreviewPage(initialUrl);
    return new BrowserViewPage(bridge, {
      taskId: isControlled ? taskId : undefined,
      initialUrl,
      onToast: shell.showToast,
    });
  });
  const state = useSyncExternalStore(page.subscribe, page.getState);
  const { url, view, dialog } = state;

  // What `connect` returns becomes the effect's cleanup. Effects run in the order they are
  // written, so on mounting the page is connected before it is resumed.
  useEffect(() => page.connect(), [page]);
  const step = useAgentHandOver(page, taskId, visible && isControlled);
  useEffect(() => {
    if (visible) page.resume();
  }, [page, visible]);
  // Hiding the panel, or a view that is not the task's page, turns the id into undefined, which
  // releases the binding.
  useBinding(taskId, visible && view?.isTaskPage ? view.viewId : undefined);

  const tabId = tab?.id;
  // Until a remembered page is back, its tab keeps the title that it had.
  const title = url ? (view || !tab?.title || !bridge ? pageName(state) : tab.title) : undefined;
  // With no address, title and address are both passed as undefined, so the tab does not go on
  // naming a page that is no longer open.
  useEffect(() => {
    if (tabId) shell.mergeTabDetails(tabId, { title, browserUrl: url || undefined });
  }, [shell, tabId, title, url]);

  return (
    <>
      <BrowserToolbar page={page} status={state} fieldRef={addressField} />
      {url ? <StatusRow state={state} isAgentAtWork={step !== undefined} /> : (startPage ?? <StartSites page={page} />)}
      {url && page instanceof PreviewPage && <PreviewFrame page={page} url={url} />}
      {url && bridge && view && (
        <PageScreen
          key={view.viewId}
          bridge={bridge}
          page={page}
          viewId={view.viewId}
          isShown={visible}
          dialog={dialog}
          step={step}
          onLeave={() => addressField.current?.focus()}
        />
      )}
    </>
  );
}
