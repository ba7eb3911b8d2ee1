/**
 * Nothing of a visit is kept in the browser, so that each one starts afresh. Besides, a browser may refuse its storage
 * to a page in somebody else's.
 */
const methods = {
  getItem(this: Record<string, string>, name: string) {
    return Object.hasOwn(this, name) ? this[name] : null;
  },
  setItem(this: Record<string, string>, name: string, value: unknown) {
    this[name] = String(value);
  },
  removeItem(this: Record<string, string>, name: string) {
    delete this[name];
  },
};

for (const storage of ['localStorage', 'sessionStorage']) {
  Object.defineProperty(globalThis, storage, { value: Object.create(methods) });
}
