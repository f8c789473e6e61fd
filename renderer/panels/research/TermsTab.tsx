/*
 * Looks up terms in AGROVOC and shows each concept with its preferred names, synonyms and
 * definition. The term, language and answer live in the hook result that the page passes in, so
 * this tab only draws them and hands back edits. The query bar starts the search, the source line
 * sums up the last answer, and the area below shows a waiting state, the concepts or an empty
 * state.
 */
import { ArrowSquareOutIcon, TranslateIcon, WarningIcon } from '@phosphor-icons/react';
import type { TerminologyRecord, TerminologyResponse } from '../../../contracts/terminology.ts';
import { EmptyState, openInAppBrowser, TextButton } from '../../kit/kit.ts';
import { Segments } from '../../task/composer/Segments.tsx';
import { Searching } from './Placeholder.tsx';
import { QueryBar } from './QueryBar.tsx';
import type { TermSearch } from './use-term-search.ts';

const LANGUAGES = [
  { value: 'zh', label: '中文词' },
  { value: 'en', label: 'English' },
] as const;

/**
 * Chinese leads and English stands beside it in small type; with no Chinese name the English one
 * becomes the heading and is not repeated. The footer shows the last part of the URI, so one
 * ending in agrovoc/c_7156 gives "c_7156", followed by the first ten characters of the
 * modification time if there is one.
 */
function Concept({ record: { uri, preferred, alternative, definition, modifiedAt } }: { record: TerminologyRecord }) {
  // Either language may be missing, hence the empty fallbacks. If both are, the string is empty
  // and the synonym row is left out.
  const synonyms = [...(alternative.zh ?? []), ...(alternative.en ?? [])].join('；');
  const meaning = definition.zh ?? definition.en;
  return (
    <li>
      <header>
        <h3>
          {preferred.zh ?? preferred.en} {preferred.zh && <small>{preferred.en}</small>}
        </h3>
        <TextButton className="quiet small" onClick={() => openInAppBrowser(uri)}>
          <ArrowSquareOutIcon />
          AGROVOC
        </TextButton>
      </header>
      <dl>
        {synonyms && (
          <>
            <dt>同义/异名</dt>
            <dd>{synonyms}</dd>
          </>
        )}
        <dt>定义</dt>
        <dd className={meaning ? undefined : 'hint'}>{meaning ?? '该概念未返回可用定义；不根据词名自行补写。'}</dd>
      </dl>
      <footer>
        <small>
          {[uri.split('/').at(-1), modifiedAt && `更新 ${modifiedAt.slice(0, 10)}`].filter(Boolean).join(' · ')}
        </small>
      </footer>
    </li>
  );
}

/**
 * The dot changes to danger when an answer says its source failed; before the first answer it has
 * the normal look.
 */
function SourceLine({ response }: { response?: TerminologyResponse }) {
  return (
    <p className="research-term-source hint">
      <span className="sign">
        <i className={response?.source.ok === false ? 'dot hollow danger' : 'dot good'} />
        FAO AGROVOC 多语种受控词表
      </span>
      {response && (
        <span>{`${response.cached ? '缓存 · ' : ''}${response.records.length} 个概念 · ${response.durationMs} ms`}</span>
      )}
      <span className="spring" />
      <span>CC BY 3.0 IGO</span>
    </p>
  );
}

function Concepts({ search: { response, isSearching } }: { search: TermSearch }) {
  // The waiting state is for a search with no earlier answer. Later searches leave the previous
  // concepts in view, because the lookup keeps its last answer until a new one arrives.
  if (isSearching && !response) return <Searching title="正在核对受控词表" />;
  if (response?.records.length) {
    return (
      <ul className="research-cards">
        {response.records.map((record) => (
          <Concept key={record.uri} record={record} />
        ))}
      </ul>
    );
  }
  // This point is reached before the first search, after an answer without records and after a
  // source failure. The source's own error text, when given, takes the place of the hint.
  const hasFailed = response?.source.ok === false;
  return (
    <EmptyState
      icon={hasFailed ? WarningIcon : TranslateIcon}
      title={hasFailed ? 'AGROVOC 暂不可用' : '核对一个专业术语'}
      text={response?.source.error ?? '返回中英文首选词、同义词与已有定义，避免术语混用和自行杜撰定义。'}
    />
  );
}

export function TermsTab({ search }: { search: TermSearch }) {
  return (
    <>
      <QueryBar
        placeholder="检索农业、土壤、作物、养分或空间术语"
        value={search.term}
        action="检索 AGROVOC"
        isSearching={search.isSearching}
        onChange={search.setTerm}
        onSearch={search.runTermSearch}
      >
        <Segments
          label="检索语言"
          options={LANGUAGES}
          value={search.language}
          disabled={false}
          onChoose={search.setLanguage}
        />
      </QueryBar>
      <SourceLine response={search.response} />
      <Concepts search={search} />
    </>
  );
}
