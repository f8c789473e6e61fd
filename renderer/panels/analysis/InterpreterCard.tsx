/*
 * Shows one language runtime as a card: readiness and a package tally at the top, then the command
 * line, any problem, and the list of packages. It keeps no state, so what it shows follows
 * entirely from the runtime object passed in.
 */
import { CheckIcon, MinusIcon } from '@phosphor-icons/react';
import type { AnalysisLanguage, AnalysisRuntimeInfo } from '../../../contracts/analysis.ts';
import { classNames } from '../../kit/kit.ts';
import { RuntimeCard } from '../pieces/RuntimeCheck.tsx';

const TITLES: Record<AnalysisLanguage, string> = { python: 'Python 3', r: 'R / Rscript' };

export function InterpreterCard({ runtime }: { runtime: AnalysisRuntimeInfo }) {
  const { language, available, version, packages, command, prefixArguments, error } = runtime;
  // The tally appears only when the runtime itself is available: three packages with two available
  // read 2/3. Otherwise the card shows the unavailable text in its place.
  const installed = packages.filter((each) => each.available).length;
  return (
    <RuntimeCard
      name={TITLES[language]}
      state={available ? `${version || '版本未知'} · ${installed}/${packages.length} 个常用包` : '当前不可用'}
      isReady={available}
      badge={available ? '可执行' : '需配置'}
    >
      {command && <code>{[command, ...prefixArguments].join(' ')}</code>}
      {(error || !command) && <p className="interpreter-error">{error || '未找到运行时'}</p>}
      <ul className="interpreter-packages">
        {packages.map((each) => (
          <li
            key={each.name}
            className={classNames(!each.available && 'missing')}
            title={each.version || (each.available ? '可用' : '未安装')}
          >
            {each.available ? <CheckIcon className="icon good" /> : <MinusIcon />}
            {each.name}
          </li>
        ))}
      </ul>
    </RuntimeCard>
  );
}
