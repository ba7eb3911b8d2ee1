/** A plain check, for the form and the back end alike: something, "@", and a domain with a dot. */
export const isEmail = (text: string): boolean => /^[^\s@<>,;]+@(?:[\p{L}\d-]+\.)+\p{L}{2,}$/u.test(text);

export const isSameAddress = (one: string, other: string): boolean =>
  one.trim().toLowerCase() === other.trim().toLowerCase();
