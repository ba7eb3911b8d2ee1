import { extensionPoint, type Slot } from '../shell/extensions.tsx';

/** Buttons beside the title of an incoming document, such as those that bill its patient. */
export const incomingDocumentActions = extensionPoint<Slot<{ patientId: number | null }>>();
