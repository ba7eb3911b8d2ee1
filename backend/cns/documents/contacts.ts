/*
 * Turns the records of doctors, patients and other addressees into the contact blocks of the XML
 * documents. `doctorContact` and `addressOf` first bring a record into plain strings, with gaps
 * filled, and the functions that return `Xml` then write those strings as elements.
 * `identityElement` names the patient inside a document, through the writers that `prefixed` binds
 * to one namespace prefix.
 */
import { findCountry } from '#shared/countries.ts';
import { type Addressee, joined, type PrintedDoctor } from '#shared/documents/people.ts';
import { element, optional, type Xml } from '#shared/xml/write.ts';

/* The contact blocks that the eConnector's wrapper carries for the pages that the CNS prints. */

type Text = string | null | undefined;
export type Address = Record<'numeroRue' | 'rue' | 'codePays' | 'codePostal' | 'localite', string>;

export const lastNameOf = (person: Addressee): string => joined(' ', person.surname, person.maiden_name);

/** Without a house number, takes one from the start or the end of the text: "12A, rue Haute" or "rue Haute 12". */
export function splitStreetAddress(address: Text, houseNumber?: Text): { numeroRue: string; rue: string } {
  const rue = address?.trim() ?? '';
  // A separate house number wins, and the text then stays whole as the street.
  if (houseNumber?.trim()) return { numeroRue: houseNumber.trim(), rue };
  // The number at the start is tried first: "12A, rue Haute" gives "12A" and "rue Haute". "rue
  // Haute 12-14" fails there and matches the second pattern. A comma or a space has to separate
  // the parts, so "12rue Haute" stays unsplit.
  const found =
    /^(?<number>\d+[a-z]?(?:-\d+)?)[,\s]+(?<street>.+)$/i.exec(rue) ??
    /^(?<street>.*[^,\s])[,\s]+(?<number>\d+[a-z]?(?:-\d+)?)$/i.exec(rue);
  return { numeroRue: found?.groups?.number ?? '', rue: found?.groups?.street ?? rue };
}

/**
 * A country that `findCountry` doesn't know becomes "LU".
 */
export const addressOf = (person: Addressee): Address => ({
  ...splitStreetAddress(person.address, person.house_number),
  codePays: findCountry(person.country)?.code ?? 'LU',
  codePostal: person.postal_code ?? '',
  localite: person.city ?? '',
});

/**
 * The doctor's own `numeroRue` and `rue` each win over what the address text yields. A doctor with
 * only a `name` gets it as `nom`, and `prenom` stays empty so that the name isn't written twice.
 */
export function doctorContact(doctor: PrintedDoctor) {
  const split = splitStreetAddress(doctor.address);
  return {
    titre: doctor.title ?? '',
    nom: doctor.surname || doctor.name || '',
    prenom: (doctor.surname && doctor.name) || '',
    address: {
      numeroRue: doctor.numeroRue || split.numeroRue,
      rue: doctor.rue || split.rue,
      codePays: doctor.codePays || 'LU',
      codePostal: doctor.codePostal ?? '',
      localite: doctor.localite ?? '',
    } satisfies Address,
    telephone: doctor.telephone ?? '',
    fax: doctor.fax ?? '',
    email: doctor.email ?? '',
  };
}

export function prestataireElement(contact: ReturnType<typeof doctorContact>): Xml {
  return element('prestataire', [
    optional('titre', contact.titre),
    element('nomPrestataire', contact.nom),
    element('prenomPrestataire', contact.prenom),
    addressElement(contact.address),
    element('telephone', contact.telephone),
    element('fax', contact.fax),
    element('email', contact.email),
  ]);
}

/** The schema wants a street. */
export const destinataireElement = (nom: string, prenom: Text, address: Address): Xml =>
  element('destinataire', [
    element('nomDestinataire', nom),
    element('prenomDestinataire', prenom),
    addressElement({ ...address, rue: address.rue || 'Unknown Street' }),
  ]);

export const patientElement = (nom: string, prenom: Text): Xml =>
  element('patient', [element('nomPatient', nom), element('prenomPatient', prenom)]);

/**
 * Lists the five parts by hand, so their order in the XML doesn't depend on how the caller built
 * the object.
 */
const addressElement = ({ numeroRue, rue, codePays, codePostal, localite }: Address) =>
  element(
    'adresse',
    Object.entries({ numeroRue, rue, codePays, codePostal, localite }).map(([name, text]) =>
      element(name, text),
    ),
  );

/** `element` and `optional` for the names of one prefix. An empty prefix stands for the default namespace. */
export function prefixed(prefix: string) {
  const named = (name: string) => (prefix ? `${prefix}:${name}` : name);
  const always: typeof element = (name, ...rest) => element(named(name), ...rest);
  const ifSet: typeof optional = (name, ...rest) => optional(named(name), ...rest);
  // The tuple lets callers destructure the two writers, each with its own type.
  return [always, ifSet] as const;
}

export interface Person {
  /** Empty if the person is named by birth date and names. */
  matricule: string;
  birthDate: Text;
  nom: string;
  prenom: Text;
}

/**
 * The matricule alone identifies the patient if there is one. Otherwise birth date and names take
 * its place.
 */
export function identityElement(prefix: string, { matricule, birthDate, nom, prenom }: Person): Xml {
  const [always] = prefixed(prefix);
  const names = [
    always('dateNaissance', birthDate),
    always('nomPatient', nom),
    always('prenomPatient', prenom),
  ];
  return always('patient', matricule ? always('matricule', matricule) : always('identifiantPatient', names));
}
