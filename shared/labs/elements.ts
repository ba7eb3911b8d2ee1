import { isDay } from '../dates.ts';
import { findElement, findElements, type XmlElement } from '../xml/read.ts';

export type Parent = XmlElement | undefined;

export const allBelow = (parent: Parent, name: string): XmlElement[] =>
  parent ? findElements(parent, name) : [];

/** Follows a path of names. Each is the first element of that name at any depth. */
export const firstBelow = (parent: Parent, ...names: string[]): Parent =>
  names.reduce<Parent>((found, name) => found && findElement(found, name), parent);

/** A blank element counts as absent. */
export const textBelow = (parent: Parent, ...names: string[]): string | undefined =>
  firstBelow(parent, ...names)?.textContent?.trim() || undefined;

/** Returns "2026-03-05", or "2026-03-05T07:30" if the element has a time other than midnight. */
export function dateBelow(parent: Parent, name: string): string | undefined {
  const [date] = allBelow(firstBelow(parent, name), 'Date');
  const part = (attribute: string) => date?.getAttribute(attribute)?.trim().replace(/^\d$/, '0$&') ?? '';
  const day = `${part('year')}-${part('month')}-${part('day')}`;
  if (!isDay(day)) return undefined;
  const time = `${part('hour')}:${part('minute')}`;
  return /^([01]\d|2[0-3]):[0-5]\d$/.test(time) && time !== '00:00' ? `${day}T${time}` : day;
}
