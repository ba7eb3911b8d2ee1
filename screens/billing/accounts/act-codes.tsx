import { Fragment } from 'react';

/** "C1+E10", which breaks only between two codes. What is copied from it can be pasted as acts. */
export const ActCodes = ({ codes }: { codes: readonly string[] }) =>
  codes.map((code, index) => (
    <Fragment key={index}>
      {index > 0 && (
        <>
          +<wbr />
        </>
      )}
      {code}
    </Fragment>
  ));
