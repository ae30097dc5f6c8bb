// A file with an account's data for the scripted main process. Its migration key is "right", the code "123456".

import type { DataFileInspection, DataMove } from '../../src/bridge/requests/dataMoves.ts';

const KEY = 'right';
const categories = [
  { id: 'conversations', label: '对话', preselected: true },
  { id: 'workflows', label: '任务和工作流', preselected: true },
  { id: 'media', label: '视频素材和成片（体积大）', preselected: false },
];
const file = '/home/ann/Documents/Quorvane-2026-12-30.qvbk';
const header = {
  ...{ createdAt: '2026-12-30T09:00:00.000Z', appVersion: '1.0.0', binding: 'account' as const },
  categories: ['对话', '任务和工作流'],
};

export function scriptedDataMoves(onProgress: unknown) {
  const moves: DataMove[] = [];
  const note = (type: DataMove['type'], status: DataMove['status']) =>
    moves.unshift({
      id: String(moves.length),
      type,
      at: header.createdAt,
      file,
      binding: 'account',
      categories: [],
      status,
    });
  return {
    categories: async () => categories,
    exportData: async () => {
      note('export', 'done');
      return { ok: true, path: file, migrationKey: 'K7QM-2WXE-9RTA-HB4N-YC6P-3VDF' };
    },
    inspect: async (): Promise<DataFileInspection> => ({ ok: true, file, sizeBytes: 1, header, accountMatch: true }),
    sendVerifyCode: async () => ({ ok: true, target: '138****0001', requestId: 'r' }),
    importData: async (_file: string, migrationKey: string, code: string) => {
      if (code !== '123456') return { ok: false, message: '验证码不正确' };
      if (migrationKey !== KEY) return { ok: false, message: '解密失败：密钥不正确（请核对导出时展示的迁移密钥）' };
      note('import', 'staged');
      return { ok: true, needsRestart: true };
    },
    history: async () => [...moves],
    restart: async () => {},
    onProgress,
  };
}
