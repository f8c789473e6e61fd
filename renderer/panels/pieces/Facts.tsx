import type { ReactNode } from 'react';

export interface Fact {
  label: string;
  value: ReactNode;
  tone?: 'good' | 'caution' | 'danger';
}

function FactList({ className, facts }: { className: string; facts: readonly Fact[] }) {
  return (
    <dl className={className}>
      {facts.map(({ label, value, tone }) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd className={tone}>{value}</dd>
        </div>
      ))}
    </dl>
  );
}

/** Names and values, one pair a line. */
export function Facts({ rows }: { rows: readonly Fact[] }) {
  return <FactList className="fact-rows" facts={rows} />;
}

/** A few figures side by side, each over its name. */
export function Counts({ counts }: { counts: readonly Fact[] }) {
  return <FactList className="fact-counts" facts={counts} />;
}
