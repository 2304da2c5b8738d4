/** What the inspector's views have in their rows of tools. */

export const Filter = ({ label, words, onChange }: { label: string; words: string; onChange(words: string): void }) => (
  <input
    className="field inspect-filter"
    type="search"
    placeholder="Filter"
    aria-label={label}
    value={words}
    onChange={(event) => onChange(event.target.value)}
  />
);

/** A choice between several options; `options` maps values to names. */
export function Pick<Names extends Record<string, string>>({
  label,
  tip,
  value,
  options,
  onPick,
}: {
  label: string;
  tip?: string;
  value: keyof Names & string;
  options: Names;
  onPick(value: keyof Names & string): void;
}) {
  return (
    <select
      className="field"
      aria-label={label}
      data-tip={tip}
      value={value}
      onChange={(event) => onPick(event.target.value)}
    >
      {Object.entries(options).map(([name, text]) => (
        <option key={name} value={name}>
          {text}
        </option>
      ))}
    </select>
  );
}
