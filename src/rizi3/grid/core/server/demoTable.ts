import type { GridField } from '../model/field.ts'
import type { CellValue } from '../model/row.ts'

/** The fields of the demo table. Its formula refers to the others by their places. */
export const demoFields: readonly Omit<GridField, 'fieldId' | 'tableId'>[] = [
  { name: '任务', uidt: 'SINGLE_LINE_TEXT' },
  { name: '负责人', uidt: 'USER' },
  {
    name: '状态',
    uidt: 'SINGLE_SELECT',
    colConfig: {
      options: [
        { optionId: 'opt_todo', name: '未开始', color: 'gray' },
        { optionId: 'opt_doing', name: '进行中', color: 'blue' },
        { optionId: 'opt_review', name: '待验收', color: 'yellow' },
        { optionId: 'opt_done', name: '已完成', color: 'green' },
        { optionId: 'opt_blocked', name: '已阻塞', color: 'red' },
      ],
    },
  },
  {
    name: '优先级',
    uidt: 'SINGLE_SELECT',
    colConfig: {
      options: [
        { optionId: 'opt_p0', name: 'P0', color: 'red' },
        { optionId: 'opt_p1', name: 'P1', color: 'yellow' },
        { optionId: 'opt_p2', name: 'P2', color: 'gray' },
      ],
    },
  },
  {
    name: '标签',
    uidt: 'MULTI_SELECT',
    colConfig: {
      options: [
        { optionId: 'opt_fe', name: '前端', color: '#E5EEFF', fontColor: '#005EFF' },
        { optionId: 'opt_be', name: '后端', color: '#CFF3E2', fontColor: '#119960' },
        { optionId: 'opt_design', name: '设计', color: '#ECE2FC', fontColor: '#7235FF' },
        { optionId: 'opt_infra', name: '基建', color: '#CBEBEE', fontColor: '#2E676B' },
        { optionId: 'opt_doc', name: '文档', color: '#ECE0D9' },
        { optionId: 'opt_risk', name: '风险', color: '#F6DCE4', fontColor: '#C13585' },
      ],
    },
  },
  { name: '截止日期', uidt: 'DATE' },
  { name: '进度', uidt: 'PERCENT' },
  { name: '预估人日', uidt: 'NUMBER' },
  { name: '已验收', uidt: 'CHECKBOX' },
  { name: '参考链接', uidt: 'URL' },
  { name: '备注', uidt: 'LONG_TEXT' },
  { name: '剩余人日', uidt: 'FORMULA', colConfig: { formula: 'ROUND({@7} * (1 - {@6}), 2)' } },
]

const day = (month: number, date: number) => Date.UTC(2025, month - 1, date)

/** The rows of the demo table, their cells in the order of its fields. */
export const demoRows: readonly (readonly CellValue[])[] = [
  [
    '梳理首页改版需求',
    '',
    'opt_done',
    'opt_p1',
    ['opt_design', 'opt_doc'],
    day(3, 7),
    1,
    2,
    true,
    'https://example.com/brief',
    '已与产品确认范围',
  ],
  [
    '登录接口切换到新网关',
    '',
    'opt_doing',
    'opt_p0',
    ['opt_be', 'opt_risk'],
    day(3, 21),
    0.6,
    5,
    false,
    '',
    '灰度 10% 后观察错误率\n回滚方案见文档',
  ],
  ['编辑器粘贴图片压缩', '', 'opt_review', 'opt_p1', ['opt_fe'], day(3, 18), 0.9, 3],
  ['数据库索引巡检', '', 'opt_todo', 'opt_p2', ['opt_infra'], day(4, 2), 0, 1.5],
  [
    '移动端表格滚动卡顿',
    '',
    'opt_blocked',
    'opt_p0',
    ['opt_fe', 'opt_risk'],
    day(3, 28),
    0.25,
    4,
    false,
    '',
    '等待新版浏览器内核',
  ],
  ['发布说明与帮助文档', '', 'opt_todo', 'opt_p2', ['opt_doc'], day(4, 11), 0, 2],
]
