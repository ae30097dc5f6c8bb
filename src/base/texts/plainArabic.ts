// Arabic as it is compared: people leave out marks and write some letters in several ways. Other languages stay as they are.

const MARKS = /[\u064b-\u065f\u0670\u0640]/g;

export const plainArabic = (text: string): string =>
  text
    .replace(MARKS, '')
    .replace(/[أإآٱ]/g, 'ا')
    .replace(/ة/g, 'ه')
    .replace(/ى/g, 'ي');
