// Sentences for which somebody needs a small application of their own: these are made in the studio.

import { STUDIO } from '../destinations.ts';
import type { ExampleFile } from '../semanticMatcher.ts';

export const applications: ExampleFile = {
  class: 'page',
  groups: [
    {
      target: STUDIO,
      examples: [
        '做一个活动报名页面',
        '帮我搭一个请假审批系统',
        '做个库存管理小工具，同事都能用',
        '搭一个客户登记的应用',
        'build an app where customers can sign up',
        'make a small tool for our stock that colleagues can use',
        'create a page for event registrations',
        'أنشئ تطبيقا لتسجيل العملاء',
        'اصنع صفحة للتسجيل في الفعالية',
        'tạo ứng dụng đăng ký khách hàng',
        'làm một trang đăng ký sự kiện',
        'bina aplikasi pendaftaran pelanggan',
        'buat halaman pendaftaran acara',
      ],
    },
  ],
};
