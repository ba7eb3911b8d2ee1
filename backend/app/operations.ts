import { languages } from '#shared/languages.ts';
import { oneOf } from '../core/fields.ts';
import { getLang, setLang } from '../core/installation.ts';
import { operation } from '../core/operation.ts';

export const appOperations = {
  'get-lang': operation('here', { reads: 'installation', run: () => getLang() }),
  'set-lang': operation('here', { input: { lang: oneOf(...languages) }, run: ({ lang }) => setLang(lang) }),
};
