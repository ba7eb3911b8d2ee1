import { type Extension, type ExtensionPoint, valuesOf } from '#shared/extension-point.ts';
import type { DemoShare } from './data/demo-practice.ts';
import { type Hook, installHooks } from './data/hooks.ts';
import type { OutboxTask } from './data/outbox-task.ts';
import type { ChangeKind } from './events.ts';
import type { Caller, Operation, Operations } from './operation.ts';
import type { Job } from './processes/jobs.ts';

/** The manifest of a back-end feature. `backend/FEATURE/feature.ts` exports it; `backend/features.ts` lists it. */
export interface Feature extends Lifecycle {
  operations?: Operations;
  /** The kinds of change that the feature announces. The same file adds their types to `Changes`. */
  changes?: readonly ChangeKind[];
  /** Handlers that take part in other features' transactions. */
  hooks?: readonly Hook[];
  outbox?: readonly OutboxTask[];
  jobs?: readonly Job[];
  demo?: DemoShare;
  /** What the feature adds to the extension points of earlier features. */
  extensions?: readonly Extension[];
  /** Drops what the feature holds in memory for a window. */
  windowClosed?(window: string): void;
}

export interface Lifecycle {
  /** Runs before any feature starts, while no database is open. */
  prepare?(): void | Promise<void>;
  start?(context: StartContext): void | Promise<void>;
  /** Features stop in the reverse order of their list. */
  stop?(): void | Promise<void>;
}

export interface StartContext {
  /** Runs an operation outside a call, with the same forwarding and rights check as a window's call. */
  runCall(operation: Operation, input: unknown, caller: Caller): Promise<unknown>;
}

/** Checks a manifest while keeping the exact types of its operations, from which the screens' types derive. */
export const defineFeature = <Manifest extends Feature>(manifest: Manifest): Manifest & Lifecycle => manifest;

let installed: readonly Feature[] = [];

/** Makes the features' hooks and declarations known. The application calls it once, before anything starts. */
export function installFeatures(features: readonly Feature[]): void {
  installed = features;
  installHooks(features.flatMap(({ hooks = [] }) => hooks));
}

/** For mechanisms that loop over all manifests, such as seeding the demo. */
export const installedFeatures = (): readonly Feature[] => installed;

/** Returns what the features added to an extension point, in the order of their list. */
export const extensionsOf = <Value>(point: ExtensionPoint<Value>): Value[] =>
  valuesOf(
    point,
    installed.flatMap(({ extensions = [] }) => extensions),
  );
