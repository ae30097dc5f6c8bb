// Which files people can hand to models that are told their content, by their names' endings.

const endings = {
  image: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg'],
  document: ['pdf', 'docx', 'xlsx', 'xls', 'csv', 'pptx', 'txt', 'md', 'json', 'html', 'htm', 'css'],
} as const;

export function attachmentKindOf(fileName: string): keyof typeof endings | undefined {
  const ending = /\.([a-z]+)$/i.exec(fileName)?.[1]?.toLowerCase();
  if (endings.image.some((one) => one === ending)) return 'image';
  return endings.document.some((one) => one === ending) ? 'document' : undefined;
}
