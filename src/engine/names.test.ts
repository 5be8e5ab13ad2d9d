/*
 * Checks the order by pinyin and the shortest addition that makes each repeated name unique in its
 * list.
 */
import { expect, test } from 'vitest'
import { classList } from './names.ts'

test('students of the same name are told apart by as much of their addresses as that takes', () => {
  const listed = (...people: [name: string, email: string][]) =>
    classList(people.map(([display_name, email]) => ({ display_name, email }))).map(({ display_name }) => display_name)
  expect(listed(['张伟', 'wei@a.cn'], ['赵敏', 'min@a.cn'], ['陈晨', 'chen@a.cn'])).toEqual(['陈晨', '张伟', '赵敏'])
  expect(listed(['张伟', 'wei@a.cn'], ['陈晨', 'wei@b.cn'], ['张伟', 'big@a.cn'])).toEqual(['陈晨', '张伟（big）', '张伟（wei）'])
  // “张伟（wei）” would occur twice here, so those two need the whole address; “big” is enough for the
  // third.
  expect(listed(['张伟', 'wei@a.cn'], ['张伟', 'wei@b.cn'], ['张伟', 'big@a.cn'])).toEqual([
    '张伟（big）',
    '张伟（wei@a.cn）',
    '张伟（wei@b.cn）',
  ])
})
