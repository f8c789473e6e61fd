import './task.css';

/** A few figures side by side, each above its name. */
export function Figures({ label, figures }: { label?: string; figures: Record<string, string | number> }) {
  return (
    <dl className="figures" aria-label={label}>
      {Object.entries(figures).map(([name, value]) => (
        <div key={name}>
          <dt>{name}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}
