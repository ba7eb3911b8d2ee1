/*
 * Reads the status of remote support and decides, from each answer, whether to ask again.
 */
import { type AnswerOf, useAnswer } from '../data/operations.ts';

export type RemoteSupportStatus = AnswerOf<'get-remote-support'>;

/**
 * In milliseconds.
 */
const POLL_INTERVAL = 1_500;

/** The status, asked again while the user is granting something outside of this window. */
export const useRemoteSupport = () =>
  useAnswer(
    'get-remote-support',
    {},
    { refetchInterval: ({ state }) => (state.data && isWaiting(state.data) ? POLL_INTERVAL : false) },
  );

export const lacksMacPermission = ({
  os,
  accessibility,
  screenRecording,
}: RemoteSupportStatus['permissions']) =>
  os === 'darwin' && (accessibility !== 'ok' || screenRecording !== 'ok');

/**
 * A missing Mac permission counts even while the support is turned off. The checklist counts only
 * once it is on, and there a 'missing' entry matters only if it is `actionable`.
 */
const isWaiting = ({ isSetUp, config, checklist, permissions }: RemoteSupportStatus) =>
  isSetUp &&
  (lacksMacPermission(permissions) ||
    (config.enabled &&
      checklist.some(({ state, actionable }) => state === 'pending' || (actionable && state === 'missing'))));
