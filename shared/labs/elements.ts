import { isDay } from '../dates.ts';
import { textOf, type XmlTree } from '../xml/tree.ts';

export type Parent = XmlTree | undefined;

/** The elements of this name at any depth, in document order. */
export function allBelow(parent: Parent, name: string, found: XmlTree[] = []): XmlTree[] {
  for (const child of parent?.children ?? []) {
    if (typeof child === 'string') continue;
    if (child.name === name) found.push(child);
    allBelow(child, name, found);
  }
  return found;
}

/** Follows a path of names. Each is the first element of that name at any depth. */
export const firstBelow = (parent: Parent, ...names: string[]): Parent =>
  names.reduce<Parent>((found, name) => found && findFirst(found, name), parent);

function findFirst(parent: XmlTree, name: string): Parent {
  for (const child of parent.children) {
    if (typeof child === 'string') continue;
    const found = child.name === name ? child : findFirst(child, name);
    if (found) return found;
  }
  return undefined;
}

/** A blank element counts as absent. */
export function textBelow(parent: Parent, ...names: string[]): string | undefined {
  const found = firstBelow(parent, ...names);
  return (found && textOf(found).trim()) || undefined;
}

/** Returns "2026-03-05", or "2026-03-05T07:30" if the element has a time other than midnight. */
export function dateBelow(parent: Parent, name: string): string | undefined {
  const [date] = allBelow(firstBelow(parent, name), 'Date');
  const part = (attribute: string) => date?.attributes.get(attribute)?.trim().replace(/^\d$/, '0$&') ?? '';
  const day = `${part('year')}-${part('month')}-${part('day')}`;
  if (!isDay(day)) return undefined;
  const time = `${part('hour')}:${part('minute')}`;
  return /^([01]\d|2[0-3]):[0-5]\d$/.test(time) && time !== '00:00' ? `${day}T${time}` : day;
}
