import { extensionPoint, type Slot } from '../../shell/extensions.tsx';

/** Stands in the record's footer in place of the frequent acts, for doctors who bill in another way. */
export const patientFooters = extensionPoint<Slot<{ patientId: number }>>();
