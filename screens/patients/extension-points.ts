import { extensionPoint, type Slot } from '../shell/extensions.tsx';

/** The foot of a patient's page. */
export const patientFooter = extensionPoint<Slot<{ patientId: number }>>();

/** What the page of a patient shows below his card to those who may not read his record. */
export const patientCardSections = extensionPoint<Slot<{ patientId: number }>>();

/** Icon buttons in the header of a patient's page. */
export const patientActions = extensionPoint<Slot<{ patientId: number }>>();

/** Small marks before the name on a patient's tab. */
export const patientTabMarks = extensionPoint<Slot<{ patientId: number }>>();

/** Small buttons before a patient's tab. */
export const patientTabButtons = extensionPoint<Slot<{ patientId: number }>>();

/** What was typed for a patient whose card is gone, to be copied. */
export const textsWithoutCard = extensionPoint<Slot<{ patientId: number }>>();

/** Starts to read what a patient's record shows, while its page is still being drawn. */
export const recordReads = extensionPoint<(patientId: number, doctor: string | undefined) => void>();
