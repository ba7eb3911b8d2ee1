import { getIsDemo } from '../core/installation.ts';
import { operation } from '../core/operation.ts';
import { createDemoPractice, removeDemoDoctors } from './demo.ts';
import { readPeople } from './people.ts';

/** A practice to try before there is a real one. */
export const demoOperations = {
  /** Whether there is a demo practice, and how its people sign in. */
  'get-demo-practice': operation('here', {
    reads: ['installation', 'doctors'],
    run: () => ({ isThere: getIsDemo(), people: getIsDemo() ? readPeople() : null }),
  }),
  /** Answers the doctor whose account comes first. */
  'create-demo-practice': operation('here', { run: createDemoPractice }),
  'remove-demo-doctors': operation('here', { run: removeDemoDoctors }),
};
