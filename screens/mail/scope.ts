import { keepPreviousData, useQuery } from '@tanstack/react-query';
import { createContext, use, useMemo } from 'react';
import { normalizeAddress } from '#shared/mail/addresses.ts';
import type { MailAccount } from '#shared/mail/mail.ts';
import { Refusal } from '../data/bridge.ts';
import { type AnswerOf, type InputOf, makeRequest, useAnswer, WindowDoctor } from '../data/operations.ts';
import { useDoctorName } from '../shell/context.ts';
import type { QueryState } from '../ui/pages/states.tsx';

/** A mailbox, and the doctor through whom it is reached. */
export interface MailSource {
  key: string;
  doctor: string;
  account: MailAccount;
}

/** The mailboxes of the window's doctor, or those of the whole practice. */
export interface MailScope {
  /** Undefined for the practice. */
  doctor: string | undefined;
  sources: MailSource[];
  hiddenPracticeEmails: string[];
  /** The doctors whose mailboxes are missing although the user may read them. */
  unreachable: string[];
}

export const ScopeContext = createContext<MailScope>({
  doctor: undefined,
  sources: [],
  hiddenPracticeEmails: [],
  unreachable: [],
});

export const sourceKey = (doctor: string | null, accountId: number): string => `${doctor}:${accountId}`;

export function readSourceKey(key: string): { doctor: string; accountId: number } {
  const at = key.lastIndexOf(':');
  return { doctor: key.slice(0, at), accountId: Number(key.slice(at + 1)) };
}

function sourcesOf(answers: { doctor: string; answer: { accounts: MailAccount[] } }[]): MailSource[] {
  const shared = new Set<string>();
  return answers.flatMap(({ doctor, answer }) =>
    answer.accounts.flatMap((account) => {
      // A practice mailbox that several doctors have connected is listed once.
      const address = normalizeAddress(account.email);
      if (account.isPractice && shared.has(address)) return [];
      if (account.isPractice) shared.add(address);
      return { key: sourceKey(doctor, account.id), doctor, account };
    }),
  );
}

export function useDoctorScope(): QueryState<MailScope> {
  const doctor = use(WindowDoctor) ?? '';
  const query = useAnswer('mail-accounts', { scope: 'doctor' });
  const answer = query.data;
  const data = useMemo(
    () =>
      answer && {
        doctor,
        sources: sourcesOf([{ doctor, answer }]),
        hiddenPracticeEmails: answer.hiddenPracticeEmails,
        unreachable: [],
      },
    [answer, doctor],
  );
  return { ...query, data };
}

const notAllowed = ['permission_denied', 'missing_user_password', 'invalid_user_password'];

export function usePracticeScope(): QueryState<MailScope> {
  const query = useAnswer('practice-mail-accounts', {});
  const found = query.data;
  const failed = found?.failed.filter(({ code }) => !notAllowed.includes(code)) ?? [];
  const data = useMemo(
    () =>
      found && {
        doctor: undefined,
        sources: sourcesOf(found.answers),
        hiddenPracticeEmails: [],
        unreachable: failed.map(({ doctor }) => doctor),
      },
    [found],
  );
  return failed[0] && !found?.answers.length
    ? { ...query, data: undefined, error: new Refusal(failed[0].code) }
    : { ...query, data };
}

/** Returns a function that names a doctor. In a doctor's own scope the name is empty. */
export function useDoctorOfScope(): (doctor: string) => string {
  const nameOf = useDoctorName();
  const scope = use(ScopeContext);
  return (doctor) => (scope.doctor ? '' : nameOf(doctor));
}

/** What asks the same question of all doctors. */
const ofPractice = {
  'mail-unread': 'practice-mail-unread',
  'mail-match': 'practice-mail-match',
  'mail-recipients': 'practice-mail-recipients',
  'mail-patients-search': 'practice-mail-patients-search',
} as const;
type Spread = keyof typeof ofPractice;
type Answers<Of extends Spread> = { doctor: string; answer: AnswerOf<Of> }[];

async function askScope<Of extends Spread>(
  doctor: string | undefined,
  name: Of,
  input: InputOf<Of>,
): Promise<Answers<Of>> {
  if (doctor) return [{ doctor, answer: await makeRequest(name, input, doctor) }];
  const { answers } = await makeRequest(ofPractice[name] as 'practice-mail-unread', input as never);
  return answers as unknown as Answers<Of>;
}

/** Asks every doctor of the scope, once for each input. The answers stay while new ones load. */
export function useScopeAnswers<Of extends Spread>(name: Of, inputs: InputOf<Of>[]) {
  const { doctor } = use(ScopeContext);
  return useQuery({
    // Named like an answer of the operation, so that it is refetched after the same changes.
    queryKey: [doctor ? name : ofPractice[name], { inputs }, doctor ?? null],
    queryFn: async () => (await Promise.all(inputs.map((input) => askScope(doctor, name, input)))).flat(),
    placeholderData: keepPreviousData,
  });
}

export interface ScopePatient {
  doctor: string;
  patientId: number;
  name: string;
  birthDate: string | null;
  /** The address by which the patient was found. */
  address?: string;
}

/** Returns a function that finds the patients who have one of these addresses, or whose family has. */
export function useSenderPatients(
  addresses: readonly string[],
): (address: string | undefined) => ScopePatient[] {
  const distinct = [...new Set(addresses.map(normalizeAddress))].filter((one) => one && one.length < 255);
  const { data = [] } = useScopeAnswers(
    'mail-match',
    chunksOf(distinct).map((addresses) => ({ addresses })),
  );
  return (given = '') => {
    const address = normalizeAddress(given);
    return data.flatMap(({ doctor, answer: { matches } }) =>
      Object.hasOwn(matches, address) ? matches[address]!.map((hit) => ({ ...hit, doctor, address })) : [],
    );
  };
}

/** Cuts a list into pieces that one call takes. */
export const chunksOf = <Item>(items: readonly Item[], size = 500): Item[][] =>
  Array.from({ length: Math.ceil(items.length / size) }, (_, at) => items.slice(at * size, (at + 1) * size));
