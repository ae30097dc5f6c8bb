// The container in which Office programs kept their files before 2007, and still keep everything that has a password.

import { t } from '../../texts/translate.ts';
import type { Reading } from './document.ts';

export const isOldOffice = (bytes: Buffer): boolean => bytes.length >= 4 && bytes.readUInt32BE(0) === 0xd0cf11e0;

export const isEncryptedOffice = (bytes: Buffer): boolean =>
  isOldOffice(bytes) && bytes.includes(Buffer.from('EncryptedPackage', 'utf16le'));

export const lockedOffice = (): Reading => ({
  text: '',
  warning: t('这个文件设了打开密码，需先去掉密码保护再上传。'),
});
