/*
 * Fills a data folder with one doctor's practice, and starts the application on such a folder as a
 * server or as a workstation. Both starters hand startApplication a callback that writes the
 * settings files into the folder it is given. What ties them together is the port and the pair in
 * `served`: the server files the token under its port, and the workstation holds the same token
 * beside the address of that port.
 */
import { join } from 'node:path';
import { writeJson } from '#backend/core/files/files.ts';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { type Application, addDoctor, startApplication } from './application.ts';

/** A doctor with a bank account and the patients of a quiet morning. */
export function addPractice(data: string): void {
  const doctor = addDoctor(data);
  const db = openDoctorDatabase(doctor, join(data, 'multi-corvan-tide', doctor));
  // The patients are inserted without ids, and tests count on their order: in a new table Muller
  // gets 1, Thill 2 and van der Weyden-Steichen 3. Add further patients at the end.
  db.script(`
    INSERT INTO doctors (title, name, surname, health_id, code_prestataire, specialty_v2_text, numeroRue, rue,
        codePostal, localite, telephone, email, bank_details, bank_accounts)
      VALUES ('Dr', 'Anna', 'Weber', 'H1', '90000001', 'Médecin généraliste', '12', 'rue de la Gare',
        '1611', 'Luxembourg', '26 00 00 01', 'cabinet@weber.example', 'LU00 0000 0000 0000 0000',
        '[{"id":1,"is_cns":1},{"id":101,"is_cns":0,"short":"Compte courant"}]');
    INSERT INTO patients (title, surname, name, matricule, birth_date, house_number, address, postal_code, city,
        country, phone, email, insurance) VALUES
      ('Madame', 'Muller', 'Élise', 1985031512345, '1985-03-15', '4', 'rue Haute', '2550', 'Luxembourg', 'LU',
        '621 000 001', 'elise.muller@post.example', 'CNS'),
      ('Monsieur', 'Thill', 'Jos', 1962110754321, '1962-11-07', '18', 'rue Basse', '4010', 'Esch-sur-Alzette',
        'LU', '621 000 002', NULL, 'CNS'),
      ('Monsieur', 'van der Weyden-Steichen', 'Jean-Baptiste Maximilien', 1949070198765, '1949-07-01', '102',
        'boulevard de la Grande-Duchesse Charlotte', '1331', 'Luxembourg', 'LU', NULL, NULL, 'RCAM');
  `);
  // Callers open the same database file again, some of them straight after this call.
  closeAllDatabases();
}

/**
 * The code has to equal the code_prestataire that addPractice inserts.
 */
export const served = { code: '90000001', token: 'a-token-of-twenty' };

/** Starts a computer that holds this practice and serves it at a port. */
export const startServer = (
  port: number,
  prepare?: (data: string) => unknown,
  browserOptions?: string[],
): Promise<Application> =>
  startApplication(
    async (data) => {
      addPractice(data);
      // It runs after addPractice, so it can change the rows of the practice, and it may be
      // asynchronous.
      await prepare?.(data);
      writeJson(join(data, 'isServer.json'), { isServer: true });
      // The entry repeats the port that is its key: 4000 gives {"4000": {"port": 4000, …}}.
      const entry = { port, codePrestataire: served.code, serverToken: served.token };
      writeJson(join(data, 'multiPorts.json'), { [port]: entry });
    },
    [],
    browserOptions,
  );

/** Starts a client workstation of the server at that port. */
export const startWorkstation = (port: number, browserOptions?: string[]): Promise<Application> =>
  startApplication(
    (data) => {
      writeJson(join(data, 'lang.json'), { lang: 'fr' });
      writeJson(join(data, 'isClient.json'), { isClient: true });
      writeJson(join(data, 'isMulti.json'), { isMulti: true });
      // A workstation gets no database here, just the name of the doctor, the address and the
      // token, in a folder named by the code.
      const folder = join(data, 'doctors', served.code);
      writeJson(join(folder, 'name'), { name: 'Dr Anna Weber' });
      writeJson(join(folder, 'serverIpAndPort.json'), { serverIpAndPort: `127.0.0.1:${port}` });
      writeJson(join(folder, 'clientToken.json'), { clientToken: served.token });
    },
    [],
    browserOptions,
  );
