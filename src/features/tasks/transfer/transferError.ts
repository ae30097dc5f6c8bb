// Why tasks can't be taken elsewhere, or a file with tasks can't be read: a sentence for people, and a code that tells
// trouble with the password from all else.

import { CodedError } from '../../../base/codedError.ts';

export type TransferTrouble =
  | 'bad_export_password'
  | 'too_large'
  | 'not_qvtask'
  | 'unsupported_version'
  | 'corrupt'
  | 'tampered'
  | 'password_required'
  | 'bad_password'
  | 'invalid';

export class SuperTaskTransferError extends CodedError {
  constructor(code: TransferTrouble, message: string) {
    super(code, message);
    this.name = 'SuperTaskTransferError';
  }
}

/** People can mend it by typing another password. */
export const isPasswordTrouble = ({ code }: SuperTaskTransferError): boolean =>
  code === 'bad_password' || code === 'password_required';
