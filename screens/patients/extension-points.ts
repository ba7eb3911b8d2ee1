import { extensionPoint, type Slot } from '../shell/extensions.tsx';

/** The foot of a patient's page. */
export const patientFooter = extensionPoint<Slot<{ patientId: number }>>();

/** Icon buttons in the header of a patient's page. */
export const patientActions = extensionPoint<Slot<{ patientId: number }>>();
