// The web: searching, reading, using pages; and charts of what was found.

import { i18nKey } from '../../../../base/texts/translate.ts';
import { type CatalogRow, npx, uvx } from './row.ts';

export const webRows: readonly CatalogRow[] = [
  {
    id: 'brave-search',
    name: i18nKey('Brave 搜索'),
    description: i18nKey('搜索网页、新闻、图片和视频'),
    category: 'search',
    icon: 'ri-search-2-line',
    transport: npx('@brave/brave-search-mcp-server', '--transport', 'stdio'),
    fields: [
      {
        key: 'BRAVE_API_KEY',
        target: 'env',
        label: i18nKey('API 密钥'),
        applyUrl: 'https://api-dashboard.search.brave.com/app/keys',
        required: true,
        secret: true,
      },
    ],
    approval: 'auto',
    homepage: 'https://github.com/brave/brave-search-mcp-server',
  },
  {
    id: 'fetch',
    name: i18nKey('网页阅读'),
    description: i18nKey('读取网页正文并转成整洁的文字'),
    category: 'web',
    icon: 'ri-global-line',
    transport: uvx('mcp-server-fetch'),
    approval: 'auto',
    homepage: 'https://github.com/modelcontextprotocol/servers',
  },
  {
    id: 'playwright',
    name: i18nKey('Playwright 浏览器'),
    description: i18nKey('打开网页、点击、填表和截图，适合没有接口的网站'),
    category: 'browser',
    icon: 'ri-window-line',
    transport: npx('@playwright/mcp'),
    approval: 'ask_write',
    homepage: 'https://github.com/microsoft/playwright-mcp',
  },
  {
    id: 'chart',
    name: i18nKey('图表'),
    description: i18nKey('把数据画成折线图、柱状图、饼图、流程图等二十多种图表'),
    category: 'utility',
    icon: 'ri-bar-chart-2-line',
    transport: npx('@antv/mcp-server-chart'),
    approval: 'auto',
    homepage: 'https://github.com/antvis/mcp-server-chart',
  },
];
