/** For what a page can't do, such as starting a program or listening at a port. */
export function unavailable(name: string): (...args: unknown[]) => never {
  return () => {
    throw Object.assign(new Error(`${name} does not exist in a browser`), { code: 'ENOSYS' });
  };
}
