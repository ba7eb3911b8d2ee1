import { extensionPoint, type Slot } from '../shell/extensions.tsx';

/** Buttons beside the title of an incoming document, such as those that bill its patient. */
export const incomingDocumentActions = extensionPoint<Slot<{ patientId: number | null }>>();

/** Buttons beside the search of the incoming documents. */
export const incomingPageActions = extensionPoint<Slot>();

/** Notices above the list of the incoming documents. */
export const incomingPageNotices = extensionPoint<Slot>();

/** What takes the place of the incoming documents on the rail, as long as its hook says so. */
export const incomingReplacements = extensionPoint<{ useIsOn(): boolean }>();

/** Other ways to get the stamp's image than choosing a file. */
export const imageSources = extensionPoint<Slot<{ onImage(image: Blob): void }>>();

/** The button of an incoming document that has no text yet. */
export const textRecognizers = extensionPoint<Slot<TextRecognizerProps>>();

export interface TextRecognizerProps {
  fileId: number;
  onRecognized(result: Recognized): void;
}

/** What was read from a document. It is a proposal until the user saves it. */
export interface Recognized {
  text: string;
  title: string;
  conclusion: string | null;
  patientId: number | null;
}
