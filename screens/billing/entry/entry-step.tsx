import { type KeyboardEvent, use, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { type CnsCodeLine, isFilled } from '#shared/billing/act-line.ts';
import type { InvoiceStepState, PidVariant } from '#shared/billing/invoices/invoice-steps.ts';
import { changeLine, hasSurcharge, type Pricing, repriceLine } from '#shared/billing/pricing.ts';
import { localDay } from '#shared/dates.ts';
import { notifyError } from '../../data/notifications.ts';
import { fetchAnswer, makeRequest, useAction, useRequest, WindowDoctor } from '../../data/operations.ts';
import { usePatient } from '../../patients/current-patient.ts';
import { Failed, Loading } from '../../ui/pages/states.tsx';
import { ESTIMATE_PAGE } from '../estimates/estimate-invoice.ts';
import { isFastText, linesOfFastText, useActLines } from './acts/act-lines.ts';
import { pointAtProblem } from './acts/act-problem.ts';
import { LineEditor } from './acts/line-editor.tsx';
import { usePricing, useShortcuts } from './acts/reference-data.ts';
import { BilledSince, fetchVisit } from './billed-visit.tsx';
import { AwaitedDistance } from './details/awaited-distance.tsx';
import { useOfficialDistanceLines } from './details/official-distance.ts';
import { EntryActions } from './entry-actions.tsx';
import { EntryFooter } from './entry-footer.tsx';
import { useInvoiceDrafts } from './invoice-draft.ts';
import { classicInvoice } from './payment/classic-invoice.ts';
import { directPayment, lastPidVariant } from './payment/direct-payment.ts';
import { useHasDirectPayment } from './payment/has-direct-payment.ts';
import { keepPaymentKeys } from './payment/payment-keys.ts';
import { unconfirmed } from './payment/unconfirmed.ts';
import classes from './steps.module.css';

type Way = PidVariant | 'classic' | 'classic-v1';

interface Props {
  /** Give the component a new `key` when the patient changes. */
  patientId: number;
  /** The initial state when the patient has no draft. Of its `latestInvoiceId` and the draft's, the older one counts. */
  given?: InvoiceStepState;
  /** The day of new acts. By default, that of the visit if it was finished today for an earlier day, and else today. */
  day?: string;
  onTyped?(): void;
  onClassic(state: InvoiceStepState): void;
  onDirect(state: InvoiceStepState): void;
}

/** The first step of an invoice: its acts. They are the patient's draft until the invoice is written. */
export function EntryStep({ patientId, given, day: givenDay, onTyped, onClassic, onDirect }: Props) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  const drafts = useInvoiceDrafts();
  const step = useRef<HTMLDivElement>(null);
  const [state, setState] = useState<InvoiceStepState>(() => {
    // A draft may come from a card that was merged into this one.
    const begun = { ...(drafts.get(patientId) ?? given), patientId };
    // Acts that join a draft don't make its older ones any newer.
    const known = [given, begun].flatMap((each) => each?.latestInvoiceId ?? []);
    return { ...begun, latestInvoiceId: known.length ? Math.min(...known) : undefined };
  });
  const [visitDay, setVisitDay] = useState<string>();
  const day = givenDay ?? visitDay ?? localDay();
  const [lines, change] = useActLines(state.codesCNS);
  const [problem, setProblem] = useState<string | null>(null);
  /** Incremented to make the editor take the focus. */
  const [turn, setTurn] = useState(0);
  const card = usePatient(patientId).data;
  const { pricing, settings, error, retry, isRetrying } = usePricing(card?.insurance);
  const shortcuts = useShortcuts();

  const distance = useOfficialDistanceLines(lines, change, pricing, card);
  /** Set while the payment waits for the official distance. */
  const [awaited, setAwaited] = useState<Way>();
  /** Whether the user knows that the distance service has failed. */
  const isFailureTold = useRef(false);

  const priced = useRef<Pricing>(undefined);
  useEffect(() => {
    const before = priced.current;
    priced.current = pricing;
    if (!pricing) return;
    if (before) change((all) => all.map((line) => repriceLine(line, before, pricing)));
    else if (state.codesCNS?.some(({ code }) => isFastText(code))) {
      // The draft was left in the middle of a fast text.
      change((all) =>
        all.flatMap((line) =>
          isFastText(line.code) ? linesOfFastText(line.code, line.dateOfService, pricing) : line,
        ),
      );
    }
  }, [pricing, change]);

  const acts = useMemo(() => lines.filter(isFilled), [lines]);
  useEffect(() => drafts.set(patientId, { ...state, codesCNS: acts }), [drafts, patientId, state, acts]);

  /** Set while the visit is read, which mustn't hold up the typing. */
  const reading = useRef<Promise<void>>(undefined);
  const readVisit = () => {
    const before = new Set(acts.map(({ uuid }) => uuid));
    const take = ({ latestInvoiceId, visitDay }: Awaited<ReturnType<typeof fetchVisit>>) => {
      setState((now) => ({ ...now, latestInvoiceId: now.latestInvoiceId ?? latestInvoiceId }));
      // A page that stays open overnight goes on with the new day.
      setVisitDay(visitDay < localDay() ? visitDay : undefined);
      if (givenDay || visitDay === day) return;
      // Acts that were typed meanwhile.
      const isMoved = ({ uuid, dateOfService }: CnsCodeLine) => !before.has(uuid) && dateOfService === day;
      const move = (line: CnsCodeLine) => changeLine(line, { dateOfService: visitDay }, priced.current!);
      change((all) => all.map((line) => (isMoved(line) ? move(line) : line)));
    };
    reading.current = fetchVisit(patientId, doctor)
      .then((visit) => flushSync(() => take(visit)))
      .catch(() => {})
      .finally(() => {
        reading.current = undefined;
      });
  };

  /** Acts that the CNS has paid leave the draft, also if another workstation has settled their payment. */
  const removePaid = async (): Promise<boolean> => {
    const sent = unconfirmed('payment', doctor, patientId);
    const { requestKey, acts: paid = [] } = sent.get() ?? {};
    if (!requestKey || !acts.some(({ uuid }) => paid.includes(uuid))) return false;
    if (!(await makeRequest('find-invoice-write', { requestKey }, doctor).catch(() => null))) return false;
    sent.clear();
    change((all) => all.filter(({ uuid }) => !paid.includes(uuid)));
    setState((before) => ({ ...before, latestInvoiceId: undefined }));
    readVisit();
    setProblem(
      t('invoiceStep1.paidMeanwhile', 'La CNS a payé ces actes entre-temps : ils sont déjà facturés.'),
    );
    return true;
  };
  useEffect(() => {
    if (state.latestInvoiceId === undefined || !givenDay) readVisit();
    void removePaid();
  }, []);

  /** Resolves to true if it opens the classic payment. */
  const open = async (way: Way): Promise<unknown> => {
    if (reading.current) {
      await reading.current;
      return latestOpen.current(way);
    }
    if (await removePaid()) return;
    // A fast typist gets here before the patient's card, and so the prices, have loaded.
    const patient = card ?? (await fetchAnswer('get-patient', { id: patientId }, doctor).catch(notifyError));
    if (patient === null) setProblem(t('patients.missing', 'Ce patient n’a plus de fiche.'));
    if (!patient) return;
    const found = acts.some(({ code, desc }) => code.trim() || desc.trim())
      ? pointAtProblem(acts, step.current)
      : t('invoiceStep1Page.atLeastOneCode', 'Saisissez le code ou le libellé d’au moins un acte.');
    setProblem(found);
    if (found || !pricing || !settings) return;
    // Without an answer, a house call costs one kilometre.
    if (distance.isAsked) return setAwaited(way);
    if (distance.missing >= 0 && !isFailureTold.current) return tellFailure();
    const surcharge = hasSurcharge(settings.nonCnsInsuranceSurcharge, patient.insurance);
    const his = acts.map((line) => repriceLine(line, pricing, { ...pricing, surcharge }));
    if (way === 'classic' || way === 'classic-v1') {
      onClassic({ ...state, ...classicInvoice(patient, his), v2: way === 'classic' });
      return true;
    }
    const direct = directPayment(patient, his, pricing.codes, way);
    if (typeof direct === 'string') setProblem(direct);
    else onDirect({ ...state, ...direct });
  };
  const latestOpen = useRef(open);
  useLayoutEffect(() => {
    latestOpen.current = open;
  });
  const goOn = (way: Way = 'classic') => keepPaymentKeys(() => latestOpen.current(way));
  const tellFailure = () => {
    const { missing, noteOf } = distance;
    isFailureTold.current = true;
    setProblem(noteOf(lines[missing]!) ?? null);
    step.current?.querySelector<HTMLElement>(`[data-row="${missing}"] [data-field=number]`)?.focus();
  };
  const onDistance = () => {
    setAwaited(undefined);
    void goOn(awaited);
  };
  const navigate = useNavigate();
  const request = useRequest();
  const estimate = useAction('add-estimation', {
    onStored: ({ result }, { codesCNS }) =>
      request('update-estimation-codes', { id: result.lastInsertRowId, codes: codesCNS }),
    onSuccess: ({ result }) => {
      drafts.set(patientId, {});
      void navigate(ESTIMATE_PAGE, { state: { estimationId: result.lastInsertRowId } });
    },
  });
  const writeEstimate = () => {
    const found = pointAtProblem(acts, step.current);
    setProblem(found);
    if (!found) estimate.mutate({ patientId, codesCNS: acts });
  };
  const hasDirectPayment = useHasDirectPayment();
  const onShortcut = (event: KeyboardEvent<HTMLElement>) => {
    const isInDialogAbove = !event.currentTarget.contains(event.target as Node);
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || isInDialogAbove) return;
    event.preventDefault();
    event.stopPropagation();
    // A field hands over its text when it loses the focus. If something remains to be corrected, the keys go on there.
    const field = event.target as HTMLElement;
    flushSync(() => field.blur());
    if (field.isConnected) field.focus();
    else flushSync(() => setTurn(turn + 1));
    void goOn(hasDirectPayment ? lastPidVariant.get(doctor) : undefined);
  };
  // A pre-invoice may have been left behind when its visit was billed. Other acts of earlier days are billed by the month.
  const prepared = acts.filter(({ sources }) => sources?.some(({ kind }) => kind === 'preview'));
  const replaceAll = (text: string) => {
    if (!pricing) return;
    change(() => linesOfFastText(text, day, pricing));
    setTurn(turn + 1);
  };

  return (
    <div
      ref={step}
      className={classes.step}
      data-fills-page
      onKeyDownCapture={onShortcut}
      onInput={({ target }) => {
        setProblem(null);
        distance.keepTyped(target);
        onTyped?.();
      }}
    >
      {pricing && settings ? (
        <>
          <EntryActions
            {...{ state, setState, acts, day, pricing, change, shortcuts, settings, replaceAll }}
            onEstimate={drafts.isKept ? writeEstimate : undefined}
            onOldClassic={() => goOn('classic-v1')}
            goToLines={() => setTurn(turn + 1)}
          />
          <LineEditor
            key={turn}
            autoFocus
            {...{ lines, change, pricing, day }}
            noteOf={distance.noteOf}
            shortcuts={shortcuts.all}
            onDone={() => goOn()}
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
      <EntryFooter
        {...{ acts, problem, goOn, retry }}
        warning={
          <>
            <BilledSince {...{ patientId, day, prepared }} />
            {awaited && (
              <AwaitedDistance
                isAsked={distance.isAsked}
                onAnswered={onDistance}
                onStop={() => setAwaited(undefined)}
              />
            )}
          </>
        }
        staleTables={pricing ? error : null}
      />
    </div>
  );
}
