import type { Text } from '../data/text.ts';
import { extensionPoint } from '../shell/extensions.tsx';

/** What shares the entry « Correspondance » with the e-mails, each with a page of the doctor and one of the practice. */
export const correspondence = extensionPoint<CorrespondenceKind>();

export interface CorrespondenceKind {
  label: Text;
  doctor: CorrespondencePage;
  practice: CorrespondencePage;
}

interface CorrespondencePage {
  path: string;
  /** Hooks. */
  useIsShown(): boolean;
  useCount(): number;
}
