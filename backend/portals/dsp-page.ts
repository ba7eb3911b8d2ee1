import { inPage } from './in-page.ts';

/* What the program does in the shared care record's portal. The names are the portal's own. */

/** Searches a patient by his matricule, and opens his record if he is the only one found. */
export const searchPatient = inPage(async ({ isShown, type, until }, matricule: string) => {
  const NUMBER = 'critere.criteresIdentite.identite.identifiantsAlternatifs.insC';
  const STEP_MS = 250;
  let isMenuOpened = false;
  const searched = await until(
    () => {
      const fields = [...document.querySelectorAll<HTMLInputElement>(`input[name="${NUMBER}"]`)];
      const field = fields.find(isShown);
      if (!field) {
        const menu = document.querySelector<HTMLElement>('[id$="_RUB_IDENTIERECHERCHE_FILTRE"]');
        if (menu && !isMenuOpened) {
          isMenuOpened = true;
          menu.click();
        }
        return false;
      }
      if (field.value.replace(/\D/g, '') !== matricule) {
        type(field, matricule);
        return false;
      }
      const submit = field.form?.querySelector<HTMLElement>('[type="submit"]:not(:disabled)');
      submit?.click();
      return Boolean(submit);
    },
    Date.now() + 30_000,
    STEP_MS,
  );
  if (!searched) return 'timeout';
  const openOnlyResult = () => {
    const rows = [...document.querySelectorAll('#table-gamlink-search-identite tbody tr')].filter(
      ({ children }) => children.length > 1,
    );
    if (rows.length !== 1) return rows.length > 1;
    const link = rows[0]!.querySelector('a .fa-check')?.closest('a');
    link?.click();
    return Boolean(link);
  };
  void until(openOnlyResult, Date.now() + 20_000, STEP_MS);
  return 'searched';
});

/** The portal keeps a refusal with its tabs. Without them, it starts anew. */
export const forgetRefusal = inPage(() => {
  for (const key of Object.keys(localStorage).reverse())
    if (/^__forms_tab_(lastUse|decoTime)/.test(key)) localStorage.removeItem(key);
  sessionStorage.removeItem('__forms_idOnglet');
  sessionStorage.removeItem('__forms_msg_before_generalinfo');
  return true;
});
