import type { Database } from '../database.ts';

/**
 * The points at which other features can take part in a write, or veto it, with what each passes to its handlers.
 * The feature that runs a hook declares it here from its manifest, by module augmentation.
 */
// biome-ignore lint/suspicious/noEmptyInterface: the features' manifests fill it.
export interface Hooks {}

export interface Hook {
  name: keyof Hooks;
  handler(db: Database, event: never): void;
}

/** An entry of a manifest's `hooks`. The handler runs inside the writer's transaction: if it throws, all rolls back. */
export function onHook<Name extends keyof Hooks>(
  name: Name,
  handler: (db: Database, event: Hooks[Name]) => void,
): Hook {
  return { name, handler };
}

let installed: readonly Hook[] = [];

export function installHooks(hooks: readonly Hook[]): void {
  installed = hooks;
}

export function runHooks<Name extends keyof Hooks>(name: Name, db: Database, event: Hooks[Name]): void {
  for (const hook of installed) if (hook.name === name) hook.handler(db, event as never);
}
