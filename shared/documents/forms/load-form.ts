import { type DocumentKind, documentKinds, typesOf } from '../kinds/kinds.ts';
import type { FormDef } from './form-def.ts';
import type { KindForm } from './form-state.ts';

/** Loads a kind's form on first use. */
export const loadForm = async (kind: DocumentKind): Promise<KindForm> =>
  formOfType({ kind, ...(await documentKinds[kind].form()).form });

/** The form of one of a kind's types, by default the first. The form of an unknown type has no fields. */
export function formOfType(form: KindForm, type = typesOf(form.kind)?.keys[0]): KindForm {
  const { kind, ofType } = form;
  if (!ofType || type === undefined) return form;
  return { kind, type, ofType, ...(ofType(type) ?? ({ fields: [] } satisfies FormDef)) };
}
