/*
 * Shows the research library as four tabs: literature search, saved records, official resources
 * and terminology. A seed from the shell state decides the opening tab and the first query, which
 * a short timer sends after mounting. The search and saved tabs share one form, one list and one
 * detail pane, and the rows in view can be exported for the shown task. The search hooks are
 * called here rather than inside the tabs, so their fields and answers survive a change of tab.
 */
import { DownloadSimpleIcon } from '@phosphor-icons/react';
import { useEffect, useEffectEvent, useState } from 'react';
import { REFERENCE_FORMATS, type ResearchRecord } from '../../../contracts/research.ts';
import { TextButton } from '../../kit/kit.ts';
import { useShellState } from '../../shell/shell-context.ts';
import { selectShownTaskId } from '../../shell/state/selectors.ts';
import { type TabChoice, Tabs } from '../pieces/pieces.ts';
import { authorityResources } from './authority-resources.ts';
import { ExportCard } from './ExportCard.tsx';
import { NoRecords } from './Placeholder.tsx';
import { RecordDetail } from './RecordDetail.tsx';
import { RecordList } from './RecordList.tsx';
import { ResourcesTab } from './ResourcesTab.tsx';
import { researchRequests } from './research-requests.ts';
import { SearchForm } from './SearchForm.tsx';
import { SearchOutcome } from './SearchOutcome.tsx';
import { openingFor, type ResearchTab } from './seed.ts';
import { TermsTab } from './TermsTab.tsx';
import { useLiteratureSearch } from './use-literature-search.ts';
import { useReferenceExport } from './use-reference-export.ts';
import { useSavedRecords } from './use-saved-records.ts';
import { useTermSearch } from './use-term-search.ts';
import './research.css';

const OPENING_SEARCH_DELAY_MS = 80;
const FORMAT_NAMES = { ris: 'RIS', bibtex: 'BibTeX' };

export function ResearchLibraryPage() {
  const taskId = useShellState(selectShownTaskId);
  // The state keeps the opening of the first render, so a seed that changes while the page is
  // mounted has no effect on it.
  const [opening] = useState(openingFor(useShellState((state) => state.researchSeed)));
  // The function itself is passed, so React calls it once. Calling it on each render would give
  // the demo a new, empty library every time.
  const [requests] = useState(researchRequests);
  // Stays undefined until the user picks a tab; until then the opening tab applies and the search
  // form may take the focus.
  const [chosenTab, setTab] = useState<ResearchTab>();
  // Shared by the search and saved tabs, so a record opened in one is still open after switching
  // to the other.
  const [selected, setSelected] = useState<ResearchRecord>();
  // Each accepted answer calls setSelected with its first record, or with undefined when nothing
  // was found, which closes the detail pane.
  const search = useLiteratureSearch(requests, opening.query, setSelected);
  const terms = useTermSearch(requests, opening.term);
  const saved = useSavedRecords(requests);
  const { isExporting, lastExport, exportReferences } = useReferenceExport(taskId);

  // An effect event sees the state of the latest render, so the effect below can run once without
  // listing the hooks as dependencies. The checks keep an empty query or term from raising a toast
  // the user did not cause.
  const searchForSeed = useEffectEvent(() => {
    if (opening.query.trim()) search.runLiteratureSearch();
    if (opening.term) terms.runTermSearch();
  });
  // Clearing the timer means that a page unmounted within the delay sends no request.
  useEffect(() => {
    const timer = setTimeout(() => searchForSeed(), OPENING_SEARCH_DELAY_MS);
    return () => clearTimeout(timer);
  }, []);

  const tab = chosenTab ?? opening.tab;
  const showsRecords = tab === 'search' || tab === 'saved';
  // Undefined on the saved tab, which hides the timing and source status there, while the tab
  // label still counts search.response.
  const response = tab === 'search' ? search.response : undefined;
  // The same array feeds the list and the export buttons, so an export holds exactly the rows of
  // the current tab.
  const records = tab === 'saved' ? saved.records : (response?.records ?? []);
  const tabs: TabChoice<ResearchTab>[] = [
    { id: 'search', label: '检索结果', count: search.response?.records.length },
    { id: 'saved', label: '已保存', count: saved.records.length },
    { id: 'resources', label: '权威资源', count: authorityResources.length },
    { id: 'terms', label: '专业术语' },
  ];

  return (
    <section className="library research" aria-label="研究依据库">
      <header>
        <h1>研究依据库</h1>
        <span className="sign hint">
          <i className="dot good" />
          真实专业元数据
        </span>
      </header>
      <p className="hint">跨库检索、字段级溯源、去重保存与 RIS / BibTeX 导出</p>
      <div className="research-tabs">
        <Tabs label="研究依据" tabs={tabs} value={tab} onChange={setTab} />
        {response && (
          <span className="aside">{`${response.cached ? '缓存命中 · ' : ''}${response.durationMs} ms`}</span>
        )}
        {showsRecords &&
          REFERENCE_FORMATS.map((format) => (
            <TextButton
              key={format}
              className="quiet"
              disabled={isExporting || !records.length}
              onClick={() => exportReferences(records, format)}
            >
              <DownloadSimpleIcon />
              {FORMAT_NAMES[format]}
            </TextButton>
          ))}
      </div>
      {tab === 'resources' && <ResourcesTab />}
      {tab === 'terms' && <TermsTab search={terms} />}
      {showsRecords && (
        <>
          <SearchForm search={search} autoFocus={!chosenTab} />
          {response && <SearchOutcome response={response} />}
          {lastExport && <ExportCard exported={lastExport} taskId={lastExport.task?.id ?? taskId} />}
          <div className="research-results">
            {records.length > 0 ? (
              <RecordList records={records} selected={selected} isSaved={saved.isSavedRecord} onSelect={setSelected} />
            ) : (
              <NoRecords search={search} isLibrary={tab === 'saved'} />
            )}
            {selected && (
              <RecordDetail
                record={selected}
                isSaved={saved.isSavedRecord(selected)}
                onToggleSaved={() => saved.toggleSavedRecord(selected)}
                onClose={() => setSelected(undefined)}
              />
            )}
          </div>
        </>
      )}
    </section>
  );
}
