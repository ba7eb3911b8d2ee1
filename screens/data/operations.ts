import {
  QueryCache,
  QueryClient,
  type UseMutationOptions,
  type UseMutationResult,
  type UseQueryOptions,
  type UseQueryResult,
  useMutation,
  useQueries,
  useQuery,
} from '@tanstack/react-query';
import { createContext, use, useEffect, useState } from 'react';
import type { z } from 'zod';
import type { operations } from '#backend/app/operations.ts';
import type { FileAnswer } from '#backend/core/calls/bytes.ts';
import type { Change } from '#backend/core/events.ts';
import type { Operation } from '#backend/core/operation.ts';
import {
  callBackEnd,
  callUrl,
  onBackEndEvent,
  Refusal,
  type UploadOptions,
  uploadToBackEnd,
} from './bridge.ts';
import {
  dropRefused,
  invalidate,
  isLockedOut,
  keptWhileAllowed,
  keptWhileStale,
  touches,
} from './changes.ts';
import { connectionProblemOf, setConnectionProblem } from './connection-problem.ts';
import { notifyError, notifySuccess } from './notifications.ts';
import { RequestKey } from './request-key.ts';

type All = typeof operations;
export type Name = keyof All;
export type InputOf<Of extends Name> =
  All[Of] extends Operation<infer Shape, unknown> ? z.input<z.ZodObject<Shape>> : never;
export type AnswerOf<Of extends Name> = Awaited<ReturnType<All[Of]['run']>>;

/**
 * Calls the back end once, without caching. A refusal is thrown as a `Refusal` with its code. For an operation that
 * creates something, pass the key of a `RequestKey`.
 */
export function makeRequest<Of extends Name>(
  name: Of,
  input: InputOf<Of>,
  doctor?: string,
  key?: string,
): Promise<AnswerOf<Of>> {
  return watchConnection(callBackEnd<AnswerOf<Of>>(name, input, doctor, key), input, doctor);
}

/** The address of the file that an operation returns, for an image, a frame, a link or `fetch`. */
export const fileUrl = <Of extends Name>(name: Of, input: InputOf<Of>, doctor?: string): string =>
  callUrl(name, input, doctor);

type UploadAnswer<Of extends Name> = AnswerOf<Of> extends FileAnswer ? Blob : AnswerOf<Of>;

/**
 * Sends one or several files to an operation that declares `upload`. To report the outcome, make it the `mutationFn` of
 * `useAction`. The same file is stored once, also if it is sent again after a lost answer.
 */
export function upload<Of extends Name>(
  name: Of,
  input: InputOf<Of>,
  files: Blob | readonly Blob[],
  options: UploadOptions = {},
): Promise<UploadAnswer<Of>> {
  const send = (key: string) => {
    uploading += 1;
    const answer = uploadToBackEnd(name, input, files, { ...options, key }).finally(() => {
      uploading -= 1;
    });
    return watchConnection(answer as Promise<UploadAnswer<Of>>, input, options.doctor);
  };
  if (options.key) return send(options.key);
  const key = keysOfFiles.get(files) ?? new RequestKey();
  keysOfFiles.set(files, key);
  return key.create([name, input, options.doctor], send);
}
let uploading = 0;
/** Whether something is being sent that a reload would break off, such as a file or a mail. */
export const isUploading = (): boolean => uploading > 0;
const keysOfFiles = new WeakMap<Blob | readonly Blob[], RequestKey>();

async function watchConnection<Answer>(
  answer: Promise<Answer>,
  input: unknown,
  doctor: string | undefined,
): Promise<Answer> {
  try {
    return await answer;
  } catch (error) {
    if (error instanceof Refusal) error.input = input;
    if (error instanceof Refusal && error.code === 'other_database') hasFormerPages = true;
    const problem = connectionProblemOf(error);
    // What another doctor refuses, or a late answer of an account that was left, is no problem of this window's account.
    // Whether the back end is there, its own socket tells.
    if (problem && problem !== 'backEnd' && doctor && doctor === openAccount()) setConnectionProblem(problem);
    throw error;
  }
}

let hasFormerPages = false;
/** Whether this window holds pages of a server that its workstation has left. */
export const holdsFormerPages = (): boolean => hasFormerPages;

const openAccount = () => knownAnswer('get-installation', {})?.doctor;

/** Names the database in which this doctor's account is open, if known. */
export function openDatabaseOf(doctor: string | undefined): string | undefined {
  const account = knownAnswer('get-installation', {});
  return (account?.doctor === doctor && account?.database) || undefined;
}

/**
 * The doctor whose account the window has open. Answers are cached per doctor, and a late save can't land with
 * another.
 */
export const WindowDoctor = createContext<string | undefined>(undefined);

/** `makeRequest` bound to the window's doctor, for event handlers. */
export function useRequest(): <Of extends Name>(
  name: Of,
  input: InputOf<Of>,
  key?: string,
) => Promise<AnswerOf<Of>> {
  const doctor = use(WindowDoctor);
  return (name, input, key) => makeRequest(name, input, doctor, key);
}

/**
 * `useRequest` for what is created: a second attempt after a lost answer stores nothing twice. If the user may change
 * the input in between, `onStored` gets the answer of the attempt that was stored, and saves the difference as an edit.
 */
export function useCreate(doctor = use(WindowDoctor)) {
  const [keys] = useState(() => new Map<Name, RequestKey>());
  return <Of extends Name>(
    name: Of,
    input: InputOf<Of>,
    onStored?: (answer: AnswerOf<Of>) => Promise<unknown>,
  ): Promise<AnswerOf<Of>> => {
    const key = keys.get(name) ?? new RequestKey();
    keys.set(name, key);
    return key.create(input, (key) => makeRequest(name, input, doctor, key), onStored);
  };
}

/** Returns an operation's answer. It is cached, shared between components, and refetched when its data change. */
export function useAnswer<Of extends Name>(
  name: Of,
  input: InputOf<Of>,
  options: { doctor?: string } & Omit<UseQueryOptions<AnswerOf<Of>>, 'queryKey' | 'queryFn'> = {},
): UseQueryResult<AnswerOf<Of>> {
  const { doctor = use(WindowDoctor), ...query } = options;
  return useQuery({ ...question(name, input, doctor), ...query } as UseQueryOptions<AnswerOf<Of>>);
}

/** A long list that stays in the window: each refetch asks only for what is new since the last answer, and merges that in. */
export interface KeptList<Of extends Name, State> {
  name: Of;
  ask(state: State | undefined): InputOf<Of>;
  merge(state: State | undefined, answer: AnswerOf<Of>, doctor: string): State;
}

/** The list of each doctor. The window asks again by itself for one that failed to load. */
export function useKeptLists<Of extends Name, State>(
  list: KeptList<Of, State>,
  doctors: readonly string[],
): UseQueryResult<State>[] {
  const answers = useQueries({ queries: doctors.map((doctor) => questionOf(list, doctor)) });
  const failed = doctors
    .filter((_, index) => answers[index]?.error && !isLockedOut(answers[index].error))
    .join(' ');
  useEffect(() => {
    if (!failed) return;
    const timer = setInterval(() => {
      for (const doctor of failed.split(' ')) void askAgain(list, doctor);
    }, RETRY_MS);
    return () => clearInterval(timer);
  }, [list, failed]);
  return answers;
}
const RETRY_MS = 15_000;

/** The page goes on saying that the list is missing until it is there, and doesn't load anew for each attempt. */
async function askAgain<Of extends Name, State>(list: KeptList<Of, State>, doctor: string): Promise<void> {
  const { queryKey } = questionOf(list, doctor);
  const before = queryClient.getQueryState<State>(queryKey);
  if (before?.fetchStatus === 'fetching') return;
  const answer = await makeRequest(list.name, list.ask(before?.data), doctor).catch(() => null);
  // Another request may have begun or ended meanwhile.
  if (!answer || queryClient.getQueryState(queryKey) !== before) return;
  queryClient.setQueryData(queryKey, list.merge(before?.data, answer, doctor));
  // What else of this doctor's failed may be there again, too.
  invalidate(queryClient, ({ queryKey, state }) => queryKey[2] === doctor && state.status === 'error');
}

/** Reads a list before a page shows it. A failure is the page's to tell. */
export const readKeptListAhead = <Of extends Name, State>(
  list: KeptList<Of, State>,
  doctor: string,
): Promise<void> => queryClient.prefetchQuery(questionOf(list, doctor));

/** Whether a request for the list is under way. */
export const isListing = ({ name }: { name: Name }, doctor: string): boolean =>
  queryClient.isFetching({ queryKey: [name, {}, doctor] }) > 0;

function questionOf<Of extends Name, State>({ name, ask, merge }: KeptList<Of, State>, doctor: string) {
  // The key of the whole list, by which changes find it.
  const queryKey = [name, {}, doctor];
  return {
    queryKey,
    queryFn: async () => {
      const state = queryClient.getQueryData<State>(queryKey);
      return merge(state, await makeRequest(name, ask(state), doctor), doctor);
    },
    // Merging keeps what hasn't changed. Comparing thousands of rows once more would cost more than drawing one.
    structuralSharing: false,
    ...keptWhileAllowed,
  };
}

/** Keeps an operation's answers like such a list, whoever asks for them. */
export const keepWhileStale = (name: Name): void => queryClient.setQueryDefaults([name], keptWhileStale);

/** Several answers, perhaps of several doctors, in their order. */
export const useAnswers = <Of extends Name>(
  name: Of,
  asked: readonly { input: InputOf<Of>; doctor: string | undefined }[],
): UseQueryResult<AnswerOf<Of>>[] =>
  useQueries({ queries: asked.map(({ input, doctor }) => question(name, input, doctor)) });

/** The same answer for an event handler: from the cache if it is fresh. */
export const fetchAnswer = <Of extends Name>(
  name: Of,
  input: InputOf<Of>,
  doctor?: string,
  options: Partial<typeof cachedForGood> = {},
): Promise<AnswerOf<Of>> => queryClient.fetchQuery({ ...question(name, input, doctor), ...options });

/** For tables that rarely change and announce it when they do: a window reads them once. */
export const cachedForGood = { staleTime: Number.POSITIVE_INFINITY, gcTime: Number.POSITIVE_INFINITY };

/** The same without asking: undefined if nobody has asked yet. */
export const knownAnswer = <Of extends Name>(
  name: Of,
  input: InputOf<Of>,
  doctor?: string,
): AnswerOf<Of> | undefined => queryClient.getQueryData(question(name, input, doctor).queryKey);

const question = <Of extends Name>(name: Of, input: InputOf<Of>, doctor: string | undefined) => ({
  queryKey: [name, input, doctor ?? null],
  queryFn: () => makeRequest(name, input, doctor),
});

/**
 * An operation that the user triggers: `const save = useAction('update-patient'); save.mutate(card)`. It shows `done`
 * on success, and an error notice on failure unless `onError` is given.
 * What it creates is stored once, as by `useCreate`.
 */
export function useAction<Of extends Name>(
  name: Of,
  options: {
    doctor?: string;
    done?: string;
    onStored?(answer: AnswerOf<Of>, input: InputOf<Of>): Promise<unknown>;
  } & UseMutationOptions<AnswerOf<Of>, Error, InputOf<Of>> = {},
): UseMutationResult<AnswerOf<Of>, Error, InputOf<Of>> {
  const { doctor = use(WindowDoctor), done, onStored, onSuccess, ...mutation } = options;
  const create = useCreate(doctor);
  return useMutation({
    mutationFn: (input: InputOf<Of>) =>
      create(name, input, onStored && ((answer) => onStored(answer, input))),
    onError: notifyError,
    onSuccess: (...outcome) => {
      if (done) notifySuccess(done);
      return onSuccess?.(...outcome);
    },
    ...mutation,
  });
}

export const queryClient = new QueryClient({
  queryCache: new QueryCache({ onError: (error, query) => dropRefused(error, query, openAccount()) }),
  defaultOptions: {
    queries: { staleTime: 30_000, retry: false, networkMode: 'always', refetchOnWindowFocus: false },
    mutations: { retry: false, networkMode: 'always' },
  },
});

/**
 * Refetches what each change touches. After a gap in the connection to the back end or to a doctor's practice server,
 * it refetches everything.
 */
export function subscribeToChanges(): void {
  const readers = { ...question('get-readers-of-changes', {}, undefined), staleTime: Infinity };
  void queryClient.prefetchQuery(readers);
  // If this fails, the connection is lost, and everything is refetched once it is back.
  const fetchReaders = () => queryClient.fetchQuery(readers).catch(() => null);
  /** Refetches the views of the practice, which show this doctor's data among others. */
  async function refetchPractice(doctor: string): Promise<void> {
    const all = Object.values((await fetchReaders()) ?? {}).flat();
    const gap = { doctor } as Change;
    invalidate(queryClient, ({ queryKey }) => queryKey[2] !== doctor && touches(gap, all, queryKey));
  }

  onBackEndEvent('disconnected', () => setConnectionProblem('backEnd'));
  onBackEndEvent<string | null>('reconnected', (doctor) => {
    if (!doctor) setConnectionProblem(null);
    invalidate(queryClient, ({ queryKey }) => !doctor || queryKey[2] === doctor);
    if (doctor) void refetchPractice(doctor);
  });
  // So that these views name the doctor who is missing.
  onBackEndEvent<string>('serverLost', refetchPractice);
  onBackEndEvent<Change>('change', async (change) => {
    const ofKind = (await fetchReaders())?.[change.kind] ?? [];
    invalidate(queryClient, ({ queryKey }) => touches(change, ofKind, queryKey), change.kind !== 'users');
    // He may answer somebody now whom he refused before, or the other way round.
    if (change.kind === 'users' && change.doctor) void refetchPractice(change.doctor);
  });
}
