// Sentences that a solution's place is made for.

import { OUTBOUND_CALL_ROUTE } from '../../../../bridge/vocabulary/releaseHidden.ts';
import type { ExampleFile } from '../semanticMatcher.ts';

export const solutions: ExampleFile = {
  class: 'solution',
  groups: [
    {
      target: '/workbenches/invoice-agent',
      examples: [
        '把这些发票识别出来登记入账',
        '批量开发票',
        '核对一下这个月的发票',
        'enter these invoices into the books',
        'issue invoices for these orders',
        'سجل هذه الفواتير في الدفاتر',
        'nhập các hóa đơn này vào sổ',
        'rekod invois ini ke dalam buku akaun',
      ],
    },
    {
      target: '/workbenches/bid-writer',
      examples: [
        '根据招标文件写一份标书',
        '这个标书要响应哪些条款',
        'write a bid for this tender',
        'prepare our tender documents',
        'اكتب عرضا لهذه المناقصة',
        'viết hồ sơ dự thầu cho gói này',
        'tulis dokumen tender untuk projek ini',
      ],
    },
    {
      target: '/workbenches/apparel-store',
      examples: [
        '给网店的衣服生成模特图和详情页',
        '新款连衣裙上架，准备主图和标题',
        'make model photos and product pages for our clothes shop',
        'أعد صور العرض لملابس متجرنا',
        'làm ảnh mẫu và trang sản phẩm cho shop quần áo',
        'buat gambar model untuk kedai pakaian kami',
      ],
    },
    {
      target: OUTBOUND_CALL_ROUTE,
      examples: [
        '给名单上的客户打电话回访',
        '批量外呼通知客户',
        'call everybody on this list',
        'phone our customers about the new date',
        'اتصل بالعملاء في هذه القائمة',
        'gọi điện cho khách hàng trong danh sách',
        'telefon pelanggan dalam senarai ini',
      ],
    },
  ],
};
