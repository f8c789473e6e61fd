/*
 * Lists the providers under foldable group headings and reports the one that is clicked. Each
 * provider falls into a single group, and the groups keep a fixed order with the online ones
 * first. The component holds just the folding; the list, the current id and the search come from
 * its parent.
 */
import { CaretDownIcon, CaretRightIcon } from '@phosphor-icons/react';
import { Fragment, useState } from 'react';
import type { PublicProvider } from '../../../../contracts/settings.ts';
import { ProviderBrandMark } from '../../../kit/kit.ts';
import { isProviderOnline } from './provider-draft.ts';
import { regionLabels } from './provider-labels.ts';

/**
 * Serves as heading, React key and key in openGroups at once, so it must differ from the region
 * labels.
 */
const ONLINE = '在线';
const providerDirectoryGroups = [ONLINE, regionLabels.international, regionLabels.domestic, regionLabels.local];

/**
 * Being online outranks everything else. A custom provider with region 'international' stands
 * under the local label while offline and moves to the online group once isProviderOnline is true.
 */
function groupOf(provider: PublicProvider): string {
  if (isProviderOnline(provider)) return ONLINE;
  return regionLabels[provider.custom ? 'local' : provider.region];
}

interface ProviderDirectoryProps {
  providers: readonly PublicProvider[];
  currentId?: string;
  /** While a search is typed, nothing that it finds is folded away. */
  allOpen: boolean;
  onChoose: (provider: PublicProvider) => void;
}

export function ProviderDirectory({ providers, currentId, allOpen, onChoose }: ProviderDirectoryProps) {
  // The online group starts open. The others have no entry yet, which counts as folded.
  const [openGroups, setOpenGroups] = useState<Record<string, boolean>>({ [ONLINE]: true });
  // Stands after useState because hooks must run in the same order on every render, even for an
  // empty list.
  if (providers.length === 0) return null;

  const providerRow = (provider: PublicProvider) => (
    <button
      key={provider.id}
      type="button"
      className="row provider-row"
      aria-current={provider.id === currentId || undefined}
      onClick={() => onChoose(provider)}
    >
      <ProviderBrandMark provider={provider} colored={isProviderOnline(provider)} />
      <span className="label" title={provider.name}>
        {provider.name}
      </span>
      <span className="aside">{provider.custom ? '自定义' : regionLabels[provider.region]}</span>
      {isProviderOnline(provider) && <span className="sign good">可用</span>}
    </button>
  );

  return (
    <section>
      <h3 className="group-title">模型服务</h3>
      {providerDirectoryGroups.map((group) => {
        const members = providers.filter((provider) => groupOf(provider) === group);
        // allOpen overrides the stored folding without changing it, so the former state returns
        // when the search is emptied. A heading clicked during a search still flips its stored
        // value, which shows only afterwards.
        const isOpen = allOpen || openGroups[group] === true;
        // A group with no members gets no heading. The number beside a heading counts the
        // providers that passed the search, not all that exist.
        if (members.length === 0) return null;
        return (
          <Fragment key={group}>
            <button
              type="button"
              className="row group"
              aria-expanded={isOpen}
              onClick={() => setOpenGroups({ ...openGroups, [group]: !openGroups[group] })}
            >
              {isOpen ? <CaretDownIcon className="icon caret" /> : <CaretRightIcon className="icon caret" />}
              <span className="label">{group}</span>
              <span className="aside">{members.length}</span>
            </button>
            {isOpen && members.map(providerRow)}
          </Fragment>
        );
      })}
    </section>
  );
}
