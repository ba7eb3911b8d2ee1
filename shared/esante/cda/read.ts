/*
 * Reads the XML of a CDA into plain data for a preview. A blank text, XML that doesn't parse and a
 * foreign root element each end in a CdaError; after that, whatever is absent becomes undefined,
 * null or an empty list. The sections are collected first, together with their elements, because
 * the entries are then read from those elements and the level follows from both. The HTML of a
 * section comes from the narrative renderer.
 */
import { childrenOf, findElements, parseXml, type XmlElement } from '../../xml/read.ts';
import { renderNarrativeHtml } from './narrative.ts';

export interface CdaSectionView {
  title: string | undefined;
  /**
   * Undefined if the section has no text to show.
   */
  html: string | undefined;
}

export interface CdaEntryRow {
  code: string;
  displayName: string | undefined;
  value: string;
  unit: string | undefined;
  /**
   * "PQ" is a quantity and may have a unit; everything else counts as the text "ST", without one.
   */
  valueType: 'PQ' | 'ST';
}

export interface CdaPreviewData {
  title: string;
  /**
   * Worked out from the content found, not read from the document.
   */
  level: '1' | '2' | '3';
  effectiveTime: Date | null;
  languageCode: string | undefined;
  confidentiality: string | undefined;
  patient: {
    dspId?: string;
    matricule?: string;
    fullName?: string;
    birthDate?: string;
    gender?: string;
  };
  authorName: string | undefined;
  organizationName: string | undefined;
  sections: CdaSectionView[];
  /**
   * The entries of all sections in one list, in the order of the sections.
   */
  entries: CdaEntryRow[];
}

/** Why a text can't be shown as a document. The page then shows its XML. */
export type CdaProblem = 'empty' | 'unreadable' | 'other';
/**
 * The problem is the message too, so callers can branch on the field and logs still show it.
 */
export class CdaError extends Error {
  constructor(readonly problem: CdaProblem) {
    super(problem);
  }
}

/** Reads an HL7 CDA R2 document. What its header lacks is left out. */
export function parseCdaDocument(xml: string, listedTitle?: string): CdaPreviewData {
  if (!xml.trim()) throw new CdaError('empty');
  const root = parsed(xml);
  // The root's name is compared without its prefix or case.
  if (root.localName?.toLowerCase() !== 'clinicaldocument') throw new CdaError('other');
  const sections = sectionsOf(root);
  // A nested section is in the list itself, and each section gives only its direct entries, so
  // none appears twice.
  const entries = sections.flatMap(({ element }) => collectCdaEntries(element));
  const language = at(root, 'languageCode');
  // One usable observation makes level 3. Without any, a section with a code makes level 2, and
  // the rest is level 1.
  return {
    title: textAt(root, 'title') || listedTitle || 'CDA Document',
    level: entries.length ? '3' : sections.some(({ code }) => code) ? '2' : '1',
    effectiveTime: parseHl7Timestamp(at(root, 'effectiveTime')?.getAttribute('value')),
    languageCode: language?.getAttribute('code') || language?.getAttribute('value') || undefined,
    confidentiality: confidentialityOf(at(root, 'confidentialityCode')),
    patient: patientOf(at(root, 'recordTarget/patientRole')),
    authorName: fullNameOf(at(root, 'author/assignedAuthor/assignedPerson/name')),
    organizationName:
      textAt(root, 'custodian/assignedCustodian/representedCustodianOrganization/name') || undefined,
    sections: sections.map(({ title, html }) => ({ title, html })),
    entries,
  };
}

/**
 * Gives every failure of the parser the same problem, so callers handle one type of error.
 */
function parsed(xml: string): XmlElement {
  try {
    return parseXml(xml);
  } catch {
    throw new CdaError('unreadable');
  }
}

/**
 * Follows a path such as "author/assignedAuthor" through the first child of each name. A missing
 * step makes the result undefined; of several authors only the first is seen.
 */
const at = (from: XmlElement, path: string): XmlElement | undefined =>
  path
    .split('/')
    .reduce<XmlElement | undefined>((element, name) => element && childrenOf(element, name)[0], from);
const textAt = (from: XmlElement, path: string): string => at(from, path)?.textContent?.trim() ?? '';

/**
 * The name "Normal" with the code "N" gives "Normal (N)". If one is missing or both are equal, a
 * single one is shown.
 */
function confidentialityOf(element: XmlElement | undefined): string | undefined {
  const code = element?.getAttribute('code');
  const label = element?.getAttribute('displayName') || element?.getAttribute('codeSystemName');
  return (code && label && code !== label ? `${label} (${code})` : label || code) || undefined;
}

/**
 * A missing part leaves no stray space, and without both there is no name.
 */
const fullNameOf = (name: XmlElement | undefined): string | undefined =>
  (name && [textAt(name, 'given'), textAt(name, 'family')].filter(Boolean).join(' ')) || undefined;

function patientOf(role: XmlElement | undefined): CdaPreviewData['patient'] {
  if (!role) return {};
  // Which id is which depends on its root alone. Of several with the same root, the last that has
  // an extension counts.
  const idOf = (root: string) =>
    findElements(role, 'id')
      .filter((id) => id.getAttribute('root') === root && id.getAttribute('extension'))
      .at(-1)
      ?.getAttribute('extension') ?? undefined;
  const gender = at(role, 'patient/administrativeGenderCode');
  // The birth date stays in HL7's form, such as "19621107". The two roots are the ones that
  // recordTarget writes, so they must change together.
  return {
    dspId: idOf('1.3.182.2.4.2'),
    matricule: idOf('1.3.182.4.4'),
    fullName: fullNameOf(at(role, 'patient/name')),
    birthDate: at(role, 'patient/birthTime')?.getAttribute('value') ?? undefined,
    gender: gender?.getAttribute('displayName') || gender?.getAttribute('code') || undefined,
  };
}

/**
 * Adds what the parser needs for entries and level; neither field gets into the result.
 */
interface Section extends CdaSectionView {
  element: XmlElement;
  code: boolean;
}

function sectionsOf(root: XmlElement): Section[] {
  const body = at(root, 'component/structuredBody');
  // A structured body goes before a plain text. A document with neither has no sections, which
  // isn't an error.
  if (body) return collectCdaSections(body);
  // A text without sections is one by itself.
  const text = at(root, 'component/nonXMLBody/text');
  return text ? [{ element: text, code: false, title: undefined, html: renderNarrativeHtml(text) }] : [];
}

/** All sections, those of the top level first. A nested one stands for itself. */
function collectCdaSections(body: XmlElement): Section[] {
  const found: Section[] = [];
  const queue = [body];
  // The loop also visits what is added to the queue while it runs. That makes the search go level
  // by level and reach sections at any depth.
  for (const parent of queue) {
    for (const child of childrenOf(parent)) {
      queue.push(child);
      if (child.localName?.toLowerCase() !== 'section') continue;
      found.push({
        element: child,
        code: childrenOf(child, 'code').length > 0,
        title: textAt(child, 'title') || undefined,
        html: renderNarrativeHtml(childrenOf(child, 'text')[0]),
      });
    }
  }
  return found;
}

/** The observations of a section itself. Those of a section inside it are that one's. */
function collectCdaEntries(section: XmlElement): CdaEntryRow[] {
  return childrenOf(section, 'entry').flatMap((entry) => {
    // Takes only the first observation directly under the entry; an entry that wraps something
    // else gives no row.
    const observation = childrenOf(entry, 'observation')[0];
    if (!observation) return [];
    const [code] = childrenOf(observation, 'code');
    const [value] = childrenOf(observation, 'value');
    const row = {
      code: code?.getAttribute('code') ?? '',
      displayName: code?.getAttribute('displayName') || undefined,
      ...observedValue(value),
    };
    // A value without a code is kept and shown under "N/A"; a row with neither is dropped.
    return row.code || row.value ? [{ ...row, code: row.code || 'N/A' }] : [];
  });
}

/**
 * The type may have a prefix or be part of a longer one: "hl7:PQ" counts as a quantity. A quantity
 * is read from its attribute, a text from its content first.
 */
function observedValue(value: XmlElement | undefined): Pick<CdaEntryRow, 'value' | 'unit' | 'valueType'> {
  const type = value?.getAttribute('xsi:type') || value?.getAttribute('type') || '';
  const plain = value?.getAttribute('value') ?? '';
  if (!value || !type.toUpperCase().includes('PQ'))
    return { value: value?.textContent?.trim() || plain, unit: undefined, valueType: 'ST' };
  // Some attributes come as "x:unit"; such a one serves if there is no plain unit.
  const prefixed = Array.from(value.attributes).find(({ name }) => /:unit$/i.test(name));
  return { value: plain, unit: value.getAttribute('unit') || prefixed?.value || undefined, valueType: 'PQ' };
}

/** Returns the moment of an HL7 time, or null. Without a zone it is read as UTC. */
export function parseHl7Timestamp(text: string | null | undefined): Date | null {
  // Needs a full date of eight digits, so "2013" gives null. What follows the seconds is ignored
  // here.
  const parts = /^(\d{4})(\d\d)(\d\d)(\d\d)?(\d\d)?(\d\d)?/.exec(text ?? '');
  if (!parts) return null;
  const [year, month, day, hour = 0, minute = 0, second = 0] = parts
    .slice(1)
    .map((part) => Number(part ?? 0));
  // A month or day of 00 counts as the first: "20130800" is 1 August. Values too high roll over,
  // as Date.UTC does, so month 13 is January of the next year.
  const time = Date.UTC(year!, Math.max(1, month!) - 1, Math.max(1, day!), hour, minute, second);
  // Anchored to the end, since a fraction may stand between the seconds and the zone.
  const zone = /([+-])(\d\d)?(\d\d)?$/.exec(text!);
  if (!zone) return new Date(time);
  const offset = (Number(zone[2] ?? 0) * 60 + Number(zone[3] ?? 0)) * 60_000;
  // A zone ahead of UTC is subtracted, one behind it added: 05:00-0800 is 05:00 plus 480 minutes,
  // 13:00 UTC.
  return new Date(zone[1] === '+' ? time - offset : time + offset);
}
