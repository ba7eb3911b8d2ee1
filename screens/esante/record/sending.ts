import { useState } from 'react';
import type { SharedPatient } from './page.tsx';

export interface SendingProps {
  patient: SharedPatient;
  onClose(): void;
  onSent(): void;
}

/** The same for all attempts of one dialog, so that a lost answer leaves no document twice. */
export const useSubject = (): string => useState(() => crypto.randomUUID())[0];
