/*
 * Draws the query bar and the filters for sources, years and sort order. It keeps no state: values
 * come from the fields of the literature search hook, and each edit goes back through its change
 * method as a partial update. Editing a filter does not search again; a request is sent when the
 * query bar calls runLiteratureSearch, which reads the fields as they are then.
 */
import { BuildingsIcon, CheckIcon, PlusIcon } from '@phosphor-icons/react';
import type { ResearchSort } from '../../../contracts/research.ts';
import type { ResearchSource } from '../../../contracts/research-sources.ts';
import { TooltipButton } from '../../kit/kit.ts';
import { Segments } from '../../task/composer/Segments.tsx';
import { QueryBar } from './QueryBar.tsx';
import { SOURCE_TOGGLES, shortSourceLabel } from './sources.ts';
import type { LiteratureSearch } from './use-literature-search.ts';

const SORTS: { value: ResearchSort; label: string }[] = [
  { value: 'relevance', label: '综合相关' },
  { value: 'recent', label: '最新发表' },
  { value: 'cited', label: '引用优先' },
];

/**
 * The year stays text while it is typed, so a half-typed or empty field is a valid state;
 * runLiteratureSearch turns it into a number.
 */
function YearField({ name, value, onChange }: { name: string; value: string; onChange: (year: string) => void }) {
  // Non-digits go first and the cut to four characters comes second, so a pasted "2024年5月" becomes
  // "20245" and then "2024". Neither the range nor the order of the two years is checked here.
  return (
    <input
      className="input research-year"
      inputMode="numeric"
      aria-label={`${name}年份`}
      placeholder={name}
      value={value}
      onChange={(event) => onChange(event.target.value.replace(/\D/g, '').slice(0, 4))}
    />
  );
}

function SourceToggles({
  selected,
  onChange,
}: {
  selected: ResearchSource[];
  onChange: (sources: ResearchSource[]) => void;
}) {
  // A click passes on a new array and leaves the selected one alone, which matters because that
  // array can be the shared DEFAULT_SOURCES constant. A source switched on goes to the end, so the
  // selection follows the order of clicks while the buttons keep the order of SOURCE_TOGGLES. The
  // last source can be switched off too; runLiteratureSearch then refuses to search.
  return (
    <div className="research-toggles" role="group" aria-label="来源">
      {SOURCE_TOGGLES.map((source) => {
        const isSelected = selected.includes(source);
        return (
          <button
            key={source}
            type="button"
            className="button quiet small"
            aria-pressed={isSelected}
            onClick={() => onChange(isSelected ? selected.filter((other) => other !== source) : [...selected, source])}
          >
            {isSelected ? <CheckIcon weight="bold" /> : <PlusIcon />}
            {shortSourceLabel(source)}
          </button>
        );
      })}
    </div>
  );
}

export function SearchForm({ search, autoFocus }: { search: LiteratureSearch; autoFocus: boolean }) {
  const { fields, change } = search;
  return (
    <>
      <QueryBar
        placeholder="检索主题、题名、作者、DOI 或研究问题"
        value={fields.query}
        action="检索"
        isSearching={search.isSearching}
        autoFocus={autoFocus}
        onChange={(query) => change({ query })}
        onSearch={search.runLiteratureSearch}
      />
      <div className="research-filters">
        <span className="hint">来源</span>
        <SourceToggles selected={fields.sources} onChange={(sources) => change({ sources })} />
        <span className="hint">年份</span>
        <div className="research-options">
          <YearField name="起始" value={fields.yearFrom} onChange={(yearFrom) => change({ yearFrom })} />
          <span aria-hidden>—</span>
          <YearField name="结束" value={fields.yearTo} onChange={(yearTo) => change({ yearTo })} />
          <span className="hint">排序</span>
          <Segments
            label="排序"
            options={SORTS}
            value={fields.sort}
            disabled={false}
            onChoose={(sort) => change({ sort })}
          />
          <span className="spring" />
          <TooltipButton
            aria-label="机构浏览器深检"
            title="仅在机构登录、付费全文或疑难漏检时使用；默认检索不会打开浏览器"
            onClick={search.openPortal}
          >
            <BuildingsIcon />
            机构浏览器深检
          </TooltipButton>
        </div>
      </div>
    </>
  );
}
