import { type DocumentKind, documentKinds } from '../kinds/kinds.ts';
import type { KindForm } from './form-state.ts';

/** Loads a kind's form on first use. */
export const loadForm = async (kind: DocumentKind): Promise<KindForm> => ({
  kind,
  ...(await documentKinds[kind].form()).form,
});
