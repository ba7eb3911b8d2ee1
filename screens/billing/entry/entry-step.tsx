import { use, useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isFilled } from '#shared/billing/act-line.ts';
import type { InvoiceStepState } from '#shared/billing/invoice-steps.ts';
import { hasSurcharge, type Pricing, repriceLine } from '#shared/billing/pricing.ts';
import { localDay } from '#shared/dates.ts';
import { notifyError } from '../../data/notifications.ts';
import { fetchAnswer, WindowDoctor } from '../../data/operations.ts';
import { usePatient } from '../../patients/current-patient.ts';
import { Failed, Loading } from '../../ui/states.tsx';
import { linesOfFastText, useActLines } from './act-lines.ts';
import { pointAtProblem } from './act-problem.ts';
import { classicInvoice } from './classic-invoice.ts';
import { EntryActions } from './entry-actions.tsx';
import { EntryFooter } from './entry-footer.tsx';
import { EntryPatient } from './entry-patient.tsx';
import { setInvoiceDraft } from './invoice-draft.ts';
import { LineEditor } from './line-editor.tsx';
import { usePricing, useShortcuts } from './reference-data.ts';
import classes from './steps.module.css';

interface Props {
  start: InvoiceStepState;
  /** The invoice was begun from his record or his appointment. */
  isPatientGiven?: boolean;
  onClassic(state: InvoiceStepState): void;
}

/** The first step of an invoice: for whom, and which acts. */
export function EntryStep({ start, isPatientGiven = false, onClassic }: Props) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  const step = useRef<HTMLDivElement>(null);
  const [state, setState] = useState(start);
  const [lines, change] = useActLines(start.codesCNS);
  const [problem, setProblem] = useState<string | null>(null);
  /** Counts how often the editor is to take the cursor. */
  const [turn, setTurn] = useState(start.patientId ? 1 : 0);
  const card = usePatient(state.patientId ?? null).data;
  const { pricing, settings, error, retry, isRetrying } = usePricing(card?.insurance);
  const shortcuts = useShortcuts();

  const priced = useRef<Pricing>(undefined);
  useEffect(() => {
    const before = priced.current;
    if (before && pricing) change((all) => all.map((line) => repriceLine(line, before, pricing)));
    priced.current = pricing;
  }, [pricing, change]);

  const acts = useMemo(() => lines.filter(isFilled), [lines]);
  useEffect(() => setInvoiceDraft(doctor, { ...state, codesCNS: acts }), [doctor, state, acts]);

  const goOn = async () => {
    // Who types fast is here before the card of the patient whom he chose, and so before his prices.
    const { patientId } = state;
    const patient =
      card ?? (patientId && (await fetchAnswer('get-patient', { id: patientId }, doctor).catch(notifyError)));
    if (!patient) {
      setProblem(t('invoiceStep1Page.noPatient', 'Choisissez d’abord le patient.'));
      step.current?.querySelector('input')?.focus();
      return;
    }
    const found = acts.some(({ code }) => code)
      ? pointAtProblem(acts, step.current)
      : t('invoiceStep1Page.atLeastOneCode', 'Saisissez au moins un acte.');
    setProblem(found);
    if (found || !pricing || !settings) return;
    const surcharge = hasSurcharge(settings.nonCnsInsuranceSurcharge, patient.insurance);
    const his = acts.map((line) => repriceLine(line, pricing, { ...pricing, surcharge }));
    onClassic({ ...state, ...classicInvoice(patient, his) });
  };
  const replaceAll = (text: string) => {
    if (!pricing) return;
    change(() => linesOfFastText(text, localDay(), pricing));
    setTurn(turn + 1);
  };

  return (
    <div ref={step} className={classes.step} data-fills-page onInput={() => setProblem(null)}>
      <EntryPatient
        patientId={state.patientId ?? null}
        isGiven={isPatientGiven}
        onChange={(patientId) => {
          setState({ ...state, patientId: patientId ?? undefined, invoicePreviewId: undefined });
          setProblem(null);
          if (patientId) setTurn(turn + 1);
        }}
      />
      {pricing && settings ? (
        <>
          <EntryActions
            {...{ state, setState, acts, pricing, change, shortcuts, settings, replaceAll }}
            goToLines={() => setTurn(turn + 1)}
          />
          <LineEditor
            key={turn}
            autoFocus={turn > 0}
            {...{ lines, change, pricing }}
            shortcuts={shortcuts.all}
            onDone={goOn}
            hint={t(
              'invoiceStep1.hint',
              'Tapez un code ou un mot du libellé, ou ↓ pour les actes habituels. Entrée sur la ligne vide mène au paiement.',
            )}
          />
        </>
      ) : (
        <div className={classes.waiting} data-fills-page>
          {error ? <Failed error={error} retry={retry} retrying={isRetrying} /> : <Loading />}
        </div>
      )}
      <EntryFooter {...{ acts, problem, goOn, retry }} staleTables={pricing ? error : null} />
    </div>
  );
}
