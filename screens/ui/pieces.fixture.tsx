/*
 * Mounts one form full of input widgets, a table and nested dialogs, so that a browser can drive
 * them with keys and clicks. The fields write into the state of a single component, which prints
 * it as JSON in an output element, where a test reads it back. Searches, some choices and the
 * dialog buttons take a fixed time, which leaves room for keys that arrive in between.
 */
import { MantineProvider, MultiSelect } from '@mantine/core';
import '@mantine/core/styles.css';
import { ModalsProvider } from '@mantine/modals';
import { QueryClient, QueryClientProvider, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { createRoot } from 'react-dom/client';
import { AmountField } from './forms/amount-field.tsx';
import { ChoiceField } from './forms/choice-field.tsx';
import { DateField } from './forms/date-field.tsx';
import { SearchSelect } from './forms/search-select.tsx';
import { DataTable } from './lists/data-table.tsx';
import { Dialog } from './pages/dialog.tsx';
import { Answered } from './pages/states.tsx';
import { theme } from './theme.ts';

/** A test page with the shared widgets, and answers that are deliberately slow. */
const names = ['Weber', 'Muller', 'Mulheims', 'Éclair', 'Schmit'];
/**
 * The name follows from the id, so a test can foretell it: 1999 % 5 is 4, which makes the last one
 * "Schmit 1999". Reordering the names changes who is found.
 */
const people = Array.from({ length: 2000 }, (_, id) => ({
  id,
  name: `${names[id % 5]} ${id}`,
  cents: id * 7,
}));

/**
 * "Mamer" is a whole name and also part of another, and "Commune" fits two, so a partial text can
 * be ambiguous.
 */
const payers = ['Assurance Alpha', 'Commune de Mamer', 'Commune de Steinfort', 'École Zénith', 'Mamer'];

/**
 * The text is the cache key: one that was asked before has its answer at once, a new one waits 150
 * ms.
 */
const useFound = (typed: string) =>
  useQuery({
    queryKey: [typed],
    queryFn: async () => {
      await new Promise((done) => setTimeout(done, 150));
      // With retries off, this text fails at its first attempt. The page asks it too, which puts a
      // failure with a retry button on the screen.
      if (typed === 'panne') throw new Error('no answer');
      // Only the names are put in lower case, so a text with a capital finds nobody. An empty text
      // matches everybody, of whom 20 come back.
      return people.filter(({ name }) => name.toLowerCase().startsWith(typed)).slice(0, 20);
    },
    retry: false,
  });

/** For somebody whose card a colleague has. */
const later = (choose: () => void) => new Promise((done) => setTimeout(done, 300)).then(choose);

function Pieces() {
  const [person, setPerson] = useState<(typeof people)[0] | null>(null);
  const [diagnosis, setDiagnosis] = useState<(typeof people)[0] | null>(null);
  const [payer, setPayer] = useState('Commune de Steinfort');
  const [day, setDay] = useState<string | null>(null);
  const [amount, setAmount] = useState<string | number>(5);
  const [insurers, setInsurers] = useState(payers.slice(0, 3));
  // Holds the latest of two kinds of event: the name of an opened row, or "submitted". Empty means
  // that neither has happened.
  const [opened, open] = useState('');
  const rows = useQuery({ queryKey: ['people'], queryFn: async () => people });
  return (
    <form
      onSubmit={(event) => {
        // Without this the browser would load the page anew, and the state would be gone.
        event.preventDefault();
        open('submitted');
      }}
    >
      <SearchSelect
        label="Patient"
        value={person}
        onChange={(chosen) =>
          chosen?.name.startsWith('Schmit') ? later(() => setPerson(chosen)) : setPerson(chosen)
        }
        useFound={useFound}
        keyOf={({ id }) => id}
        nameOf={({ name }) => name}
      />
      <SearchSelect
        label="Diagnostic"
        isNamed={({ name }, typed) => name.toLowerCase() === typed}
        value={diagnosis}
        onChange={setDiagnosis}
        useFound={useFound}
        keyOf={({ id }) => id}
        nameOf={({ name }) => name}
      />
      <DateField means="nearest" label="Date" value={day} onChange={setDay} />
      <AmountField label="Montant" value={amount} onChange={setAmount} />
      <MultiSelect label="Assurances" searchable data={payers} value={insurers} onChange={setInsurers} />
      <button type="submit">Enregistrer</button>
      <output>
        {JSON.stringify({
          person: person?.name,
          diagnosis: diagnosis?.name,
          payer,
          day,
          amount,
          insurers,
          opened,
        })}
      </output>
      <Nested depth={2} />
      <Answered by={useFound('panne')}>{() => null}</Answered>
      <div style={{ height: 300, display: 'grid' }}>
        <DataTable
          label="Patients"
          rows={rows}
          keyOf={({ id }) => id}
          onOpen={({ name }) => open(name)}
          columns={[
            { title: 'Nom', value: ({ name }) => name },
            { title: 'Montant', value: ({ cents }) => cents, align: 'end' },
          ]}
        />
      </div>
      <ChoiceField
        label="Destinataire"
        data={payers.map((name) => ({ value: name, label: name }))}
        value={payer}
        onChoose={setPayer}
      />
    </form>
  );
}

/** A button for a dialog, in which stands a button for another one. It is busy for a moment first. */
function Nested({ depth }: { depth: number }) {
  const [isOpen, setOpen] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const open = async () => {
    setBusy(true);
    // The button is disabled meanwhile and loses the focus, so the dialog can't learn its opener
    // from the focus at the moment it opens.
    await new Promise((done) => setTimeout(done, 50));
    setBusy(false);
    setOpen(true);
  };
  return (
    <>
      <button type="button" id={`opener-${depth}`} disabled={isBusy} onClick={open}>
        {depth}
      </button>
      {isOpen && (
        <Dialog title={`Dialog ${depth}`} onClose={() => setOpen(false)}>
          {depth > 1 ? <Nested depth={depth - 1} /> : <Adding />}
        </Dialog>
      )}
    </>
  );
}

/** Fields that stand in no form: a search, and a text that "Ajouter" takes out of its field. */
function Adding() {
  const [text, setText] = useState('');
  return (
    <>
      <input type="search" aria-label="Chercher" />
      <input aria-label="Adresse" value={text} onChange={(event) => setText(event.currentTarget.value)} />
      <button type="button" aria-label="Ajouter" onClick={() => setText('')} />
    </>
  );
}

// The query client is made anew with each load of the page, so no answer is left over from an
// earlier one.
createRoot(document.getElementById('root')!).render(
  <MantineProvider theme={theme}>
    <QueryClientProvider client={new QueryClient()}>
      <ModalsProvider>
        <Pieces />
      </ModalsProvider>
    </QueryClientProvider>
  </MantineProvider>,
);
