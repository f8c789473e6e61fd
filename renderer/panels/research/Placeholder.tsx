/*
 * Fills the place of an empty record list. NoRecords picks one of four messages from the state of
 * the search and from whether the library is shown.
 */
import { BookmarkSimpleIcon, BookOpenTextIcon } from '@phosphor-icons/react';
import { EmptyState, Spinner } from '../../kit/kit.ts';
import type { LiteratureSearch } from './use-literature-search.ts';

/**
 * The status role lets screen readers announce the wait without moving the focus.
 */
export function Searching({ title, text }: { title: string; text?: string }) {
  return (
    <div className="empty" role="status">
      <Spinner />
      <h2>{title}</h2>
      {text && <p>{text}</p>}
    </div>
  );
}

/** Stands where a list of records is empty. */
export function NoRecords({ search, isLibrary }: { search: LiteratureSearch; isLibrary: boolean }) {
  // Checked first, so a running search shows in the library view too.
  if (search.isSearching) {
    return (
      <Searching
        title="正在多源检索并回查期刊官网"
        text="发现、去重、官方元数据核验分层执行；单个来源失败不会拖垮整体结果"
      />
    );
  }
  if (isLibrary)
    return (
      <EmptyState
        icon={BookmarkSimpleIcon}
        title="依据库还没有文献"
        text="在检索结果中保存可信条目，形成项目证据库。"
      />
    );
  // A response without records means nothing matched; without a response no search has answered
  // yet.
  return (
    <EmptyState
      icon={BookOpenTextIcon}
      title={search.response ? '没有检得匹配记录' : '从一个研究问题开始'}
      text="支持中英文主题、题名、作者和 DOI；未核验候选不会进入正式结论。"
    />
  );
}
