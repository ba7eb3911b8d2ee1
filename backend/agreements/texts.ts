/*
 * Turns agreement templates into finished texts. renderAgreementTemplate collects the signatory's
 * data, today's date, the edition's name and the earlier agreement, puts a fixed wording where a
 * value is missing, and hands the result to fillTemplate, which escapes each value for HTML. The
 * remaining exports stand alone: name and line-ending normalization, base64 in both directions,
 * and a snapshot of the machine and app version.
 */
import { arch, platform, release } from 'node:os';
import { agreementTypeDisplayName, UNAVAILABLE_TEXT } from '#shared/agreements/agreements.ts';
import { parseMoment } from '#shared/dates.ts';
import { escapeHtml } from '#shared/documents/html.ts';
import { getIsFullWithNullForSetuppingProcess } from '../core/data/installation.ts';
import { version } from '../core/processes/version.ts';

export interface ReferenceAgreement {
  type: string;
  version: number;
  acceptedAt: string;
}

const placeholder = /\{\{([A-Z_]+)\}\}/g;
/**
 * The Set keeps each name once, in the order of its first appearance.
 */
export const placeholdersOf = (template: string): string[] => [
  ...new Set([...template.matchAll(placeholder)].map(([, name]) => name!)),
];

/** One pass, so that a value is never read as a placeholder. The online backend fills a template the same way. */
export const fillTemplate = (template: string, values: Record<string, string | undefined>): string =>
  template.replace(placeholder, (whole, name) => escapeHtml(values[name] ?? whole));

/**
 * Composed and decomposed accents become the same characters, and each run of white space becomes
 * one space, so "  Jean \n Muller " gives "Jean Muller".
 */
export const canonicalName = (name: string): string => name.normalize().trim().replace(/\s+/g, ' ');

/** "26 décembre 2026", or an empty text. */
export function agreementDate(moment: string | Date | undefined): string {
  const date = typeof moment === 'string' ? parseMoment(moment) : moment;
  return date?.toLocaleDateString('fr-LU', { timeZone: 'Europe/Luxembourg', dateStyle: 'long' }) ?? '';
}

function getEditionDisplayName(): string {
  // The value is null while the installation is being set up, when neither edition can be named
  // yet.
  const isFull = getIsFullWithNullForSetuppingProcess();
  return isFull === null ? 'Vendaliss' : agreementTypeDisplayName(isFull ? 'full' : 'zuv');
}

export interface Signatory {
  name: string | null;
  code: string | null;
  email: string | null;
}

export function renderAgreementTemplate(
  template: string,
  { name, code, email }: Signatory,
  reference?: ReferenceAgreement | null,
): string {
  const values = {
    DOCTOR_NAME: canonicalName(name ?? ''),
    DOCTOR_CODE: code?.trim(),
    DOCTOR_EMAIL: email?.trim(),
    CURRENT_DATE: agreementDate(new Date()),
    PRODUCT_NAME: getEditionDisplayName(),
    REFERENCE_CONTRACT_ACCEPTED_DATE: agreementDate(reference?.acceptedAt),
    REFERENCE_CONTRACT_VERSION: reference?.version.toString(),
    REFERENCE_CONTRACT_TYPE: reference?.type,
    REFERENCE_CONTRACT_NAME: agreementTypeDisplayName(reference?.type),
  };
  // The test is `||` and not `??`, because canonicalName and agreementDate give an empty string
  // for a missing value. A placeholder that has no key in `values` stays in the text.
  return fillTemplate(
    template,
    Object.fromEntries(Object.entries(values).map(([key, value]) => [key, value || UNAVAILABLE_TEXT])),
  );
}

/**
 * The optional \n makes a Windows line ending one match, so it gives one line break and not two.
 */
export const normalizeLineEndings = (text: string): string => text.replace(/\r\n?/g, '\n');
export const toBase64 = (text: string): string => Buffer.from(text).toString('base64');
export const fromBase64 = (text: string): string => Buffer.from(text, 'base64').toString();

export const describeEnvironment = () => ({
  platform: platform(),
  release: release(),
  arch: arch(),
  appVersion: version,
  node: process.versions.node,
  v8: process.versions.v8,
  timestamp: new Date().toISOString(),
});
