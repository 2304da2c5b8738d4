/** Values of a page as text. Values with parts keep the session that can be asked for them. */
import type { SeenValue } from '../../../shared/inspected.ts';
import type { Fields } from '../connection.ts';

const LONGEST = 10_000;

export function seenValue(remote: Fields, sessionId: string): SeenValue {
  const { type, subtype, value, unserializableValue, description = '', preview, objectId } = remote;
  const id = objectId ? { id: `${sessionId} ${objectId}` } : {};
  if (type === 'string') return { type: 'text', text: cut(value) };
  // NaN, Infinity, -0 and big integers have no form in JSON, so the engine sends them as
  // `unserializableValue`, which therefore goes first.
  if (type === 'number' || type === 'bigint')
    return { type: 'number', text: unserializableValue ?? description ?? String(value) };
  if (type === 'function') return { type, text: cut(description.split('\n')[0]), ...id };
  if (subtype === 'error') return { type: 'error', text: cut(description), ...id };
  if (!objectId) return { type: 'word', text: type === 'symbol' ? description : String(value) };
  return { type: 'object', text: cut(preview ? previewText(preview) : description), ...id };
}

/** Applies the format string that a message may start with: "%s is %d". Styles are left out. */
export function formatted(args: Fields[], sessionId: string): SeenValue[] {
  const [first, ...rest] = args;
  if (first?.type !== 'string' || !/%[sdifoOc]/.test(first.value)) return args.map((arg) => seenValue(arg, sessionId));
  // Each mark takes the next argument, and those left over follow as values of their own: "%d of
  // %s" with 3.7, "a" and "b" gives the text "3 of a" and then "b". A mark that finds no argument
  // stays as it is.
  const text = first.value.replace(/%([sdifoOc%])/g, (mark: string, kind: string) => {
    if (kind === '%') return '%';
    const next = rest.shift();
    if (!next) return mark;
    // The argument is used up all the same, or the next mark would show the style.
    if (kind === 'c') return '';
    const shown = seenValue(next, sessionId).text;
    return kind === 'd' || kind === 'i' ? String(Math.trunc(Number(shown))) : shown;
  });
  return [{ type: 'text', text: cut(text) }, ...rest.map((arg) => seenValue(arg, sessionId))];
}

function previewText({ subtype, description, properties = [], entries = [], overflow }: Fields): string {
  if (subtype === 'node' || subtype === 'date' || subtype === 'regexp') return description;
  const isList = subtype === 'array' || subtype === 'typedarray';
  const parts: string[] = entries.length
    ? entries.map(({ key, value }: Fields) => `${key ? `${previewText(key)} => ` : ''}${previewText(value)}`)
    : properties.map(({ name, type, value }: Fields) => {
        // Quotes tell the string "1" from the number 1. A property that comes without a value,
        // such as a getter, shows its type.
        const shown = type === 'string' ? JSON.stringify(value) : type === 'function' ? 'ƒ' : (value ?? type);
        return isList && /^\d+$/.test(name) ? shown : `${name}: ${shown}`;
      });
  if (overflow) parts.push('…');
  const inside = parts.join(', ');
  const head = description === 'Object' || /^Array\(/.test(description) ? '' : `${description} `;
  // Keys and values of a map come through here too. A plain one such as 1 has no parts, so its
  // description is the whole text. Empty arrays and plain objects go on and become [] and {}.
  if (!parts.length && subtype !== 'array' && description !== 'Object') return description;
  return isList ? `${head}[${inside}]` : `${head}{${inside}}`;
}

const cut = (text: string): string => (text.length > LONGEST ? `${text.slice(0, LONGEST)}…` : text);
