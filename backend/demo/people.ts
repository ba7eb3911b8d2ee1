import { randomInt } from 'node:crypto';
import { existsSync } from 'node:fs';
import { type DemoPractice, demoDoctors } from '../core/data/demo-practice.ts';
import { userDataFile } from '../core/data/installation.ts';
import { seal, unseal } from '../core/data/sealed.ts';
import { readJson, writeJson } from '../core/files/files.ts';

type People = DemoPractice['people'];

/** Stored among the first demo doctor's files, so that it is removed with them. */
const file = () => userDataFile('doctors', demoDoctors[0]!, 'demoPeople.json');

/** Creates the demo's users. Passwords are random per installation unless the environment sets them. */
export function newPeople(): People {
  const doctor = process.env.DEMO_DOCTOR_PASSWORD || drawn();
  const secretary = process.env.DEMO_SECRETARY_PASSWORD || drawn();
  const people = {
    doctor: { name: 'Dr Kestra Dolvan', password: doctor },
    colleague: { name: 'Dr Joris Vantell', password: `${doctor}-2` },
    secretary: { name: 'Sylvie Marchal', password: secretary },
  };
  writeJson(file(), { people: seal(JSON.stringify(people)) });
  return people;
}

/** Returns null without a demo, or if the secure storage has lost its key. */
export function readPeople(): People | null {
  if (!existsSync(file())) return null;
  try {
    const { people } = readJson(file()) as { people: string };
    return JSON.parse(unseal(people));
  } catch (error) {
    console.error('[demo] the passwords could not be read:', (error as Error).message);
    return null;
  }
}

/** Easy to read and to type: no letter looks like another. */
const LETTERS = 'abdefghmnqrtuy234679';
const drawn = () => Array.from({ length: 8 }, () => LETTERS[randomInt(LETTERS.length)]).join('');
